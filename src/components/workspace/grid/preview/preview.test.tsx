/*
 * Checks how PreviewPane and Lightbox recover when a picture or video fails to load, and how the
 * lightbox responds to keys and clicks. Each test renders a component, fires the browser events by
 * hand and reads the outcome from the DOM, mostly from the `src` address, whose `v`, `b` and `r`
 * parts show which version and which attempt is asked for. Fake timers let the wait before a retry
 * pass at once. Two tests break and restore the event connection to stand for a server that goes
 * away and returns.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { serveEvents } from '../../../../../tests/page/server-events';
import { initI18n } from '../../../../lib/text/i18n';
import type { GridFile } from '../../lists/grid-file';
import { Lightbox } from './Lightbox';
import { PreviewPane } from './PreviewPane';

initI18n('en');

// jsdom plays nothing.
HTMLMediaElement.prototype.load = () => {};

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * The casts let the tests leave out fields such as `size`; one test adds it later to see the
 * address change.
 */
const photo = { path: '/a.jpg', name: 'a.jpg', mediaType: 'photo', modifiedTime: 1 } as GridFile;
const video = { path: '/a.mp4', name: 'a.mp4', mediaType: 'video', modifiedTime: 1 } as GridFile;
/**
 * Looked up anew at each call, so that a player that was replaced or removed is noticed.
 */
const player = () => document.querySelector('video');

test('a broken stream is asked for once more, and again for a new version of the file', () => {
  const { rerender } = render(<PreviewPane file={video} />);
  // The advance runs inside `act`, so that what the timer changes is rendered before the address
  // is read.
  const failAndWait = () => {
    fireEvent.error(player()!);
    act(() => vi.advanceTimersByTime(1000));
    return player()?.getAttribute('src');
  };
  expect(failAndWait()).toBe('/api/stream?path=%2Fa.mp4&v=1&r=1');
  const second = player();
  failAndWait();
  // Compares the element itself, not its address: after the second failure the player must not
  // even be mounted again.
  expect(player()).toBe(second);
  // A new modified time starts the count afresh: `r` goes from 1 back to 0, and one more retry is
  // granted.
  rerender(<PreviewPane file={{ ...video, modifiedTime: 2 }} />);
  expect(player()?.getAttribute('src')).toContain('v=2&r=0');
  expect(failAndWait()).toContain('v=2&r=1');
  // The next one of that second has got its name.
  rerender(<PreviewPane file={{ ...video, modifiedTime: 2, size: 5 }} />);
  expect(player()?.getAttribute('src')).toContain('v=2&b=5&r=0');
});

test('a picture that could not be shown is tried again once its file has changed or its drive is back', () => {
  const picture = () => screen.queryByRole('img', { name: 'a.jpg' });
  const { rerender } = render(<PreviewPane file={photo} sourceUnavailable="missing" />);
  fireEvent.error(picture()!);
  expect(picture()).toBeNull();
  rerender(<PreviewPane file={photo} />);
  // Also checks that the picture came back when the drive did: with none on the page there would
  // be no element to fire at.
  fireEvent.error(picture()!);
  expect(picture()).toBeNull();
  rerender(<PreviewPane file={{ ...photo, modifiedTime: 2 }} />);
  expect(picture()).not.toBeNull();
});

test('what was chosen while the server did not answer is tried again when it does, but no clip that plays', () => {
  const events = serveEvents();
  const { rerender } = render(<PreviewPane file={photo} />);
  const picture = () => screen.queryByRole('img', { name: 'a.jpg' });
  // The connection has to break before it is made again; the array merely runs both calls in that
  // order.
  const comeBack = () => act(() => [events.breakOff(), events.connect()]);
  fireEvent.error(picture()!);
  expect(picture()).toBeNull();
  comeBack();
  expect(picture()).not.toBeNull();

  rerender(<PreviewPane file={video} />);
  // The first failure leads to `r=1` and the second uses up the automatic retry, so that only the
  // returning server can bring `r=2`.
  for (let fails = 0; fails < 2; fails++) {
    fireEvent.error(player()!);
    act(() => vi.advanceTimersByTime(1000));
  }
  comeBack();
  expect(player()?.getAttribute('src')).toContain('r=2');
  comeBack();
  // No failure came between the two returns, so the address must stay as it is; a new one would
  // interrupt a playing clip.
  expect(player()?.getAttribute('src')).toContain('r=2');
  vi.unstubAllGlobals();
});

test('the lightbox asks again for a picture when the server comes back, and not once it is there', () => {
  const events = serveEvents();
  const asked: string[] = [];
  // The instance built last, kept so that the test can finish its loading by hand.
  let image: { onload: (() => void) | null; naturalWidth: number } | undefined;
  vi.stubGlobal(
    'Image',
    class {
      onload = null;
      naturalWidth = 0;
      /**
       * Complete with a natural width of 0 is how a browser presents a picture that could not be
       * loaded.
       */
      complete = true;
      constructor() {
        image = this;
      }
      /**
       * Records the address and loads nothing, so `onload` runs only when the test calls it.
       */
      set src(address: string) {
        asked.push(address);
      }
    },
  );
  render(<Lightbox open onOpenChange={() => {}} file={photo} />);
  const comeBack = () => act(() => [events.breakOff(), events.connect()]);
  comeBack();
  expect(asked).toEqual([asked[0], asked[0]]);
  // The width is set before `onload` is called, so that a handler that reads it finds a loaded
  // picture.
  Object.assign(image!, { naturalWidth: 2048 });
  act(() => image?.onload?.());
  comeBack();
  expect(asked).toHaveLength(2);
  expect(screen.getByRole('img').getAttribute('src')).toBe(asked[0]);
  vi.unstubAllGlobals();
});

test('a video on a drive that is away shows its picture and why it does not play', () => {
  render(<PreviewPane file={video} sourceUnavailable="missing" />);
  expect(player()).toBeNull();
  expect(screen.getByRole('alert').textContent).toContain('Source folder unavailable');
  expect(screen.getByRole('img', { name: 'a.mp4' }).getAttribute('src')).toContain('size=2048');
});

test('the lightbox steps by arrow keys and closes beside the picture, not on it', () => {
  const onOpenChange = vi.fn();
  const onNext = vi.fn();
  render(<Lightbox open onOpenChange={onOpenChange} file={photo} onNext={onNext} />);
  const picture = screen.getByRole('img', { name: 'a.jpg' });
  fireEvent.keyDown(picture, { key: 'ArrowRight' });
  // `fireEvent` returns false when a handler prevented the default. Without a handler for the
  // previous file, the left arrow must be let through.
  expect(fireEvent.keyDown(picture, { key: 'ArrowLeft' })).toBe(true);
  expect(onNext).toHaveBeenCalledOnce();
  fireEvent.click(picture);
  expect(onOpenChange).not.toHaveBeenCalled();
  // The parent is the area around the picture; a click there has to close, with `false` as the new
  // open state.
  fireEvent.click(picture.parentElement!);
  expect(onOpenChange).toHaveBeenCalledExactlyOnceWith(false);
});
