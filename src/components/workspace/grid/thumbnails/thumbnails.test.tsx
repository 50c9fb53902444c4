import { act, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { serve } from '../../../../../tests/page/serve';
import { serveEvents } from '../../../../../tests/page/server-events';
import { clearFolderThumbnails } from '../../../../lib/files/media';
import { fetchPictures } from '../../../../lib/files/pictures/fetch-pictures';
import { clearThumbnailCache, loadPicturesAhead } from './picture-loader';
import { ThumbnailImage } from './Thumbnail';
import { type ThumbnailFile, useThumbnail } from './use-thumbnail';

vi.mock('../../../../lib/files/pictures/fetch-pictures', () => ({ fetchPictures: vi.fn() }));

/** Every picture that was asked for, in order. The test decides what becomes of it. */
let pictures: HTMLImageElement[];
let reportView: (frame: Element, isIntersecting: boolean) => void;

beforeEach(() => {
  vi.useFakeTimers();
  clearThumbnailCache();
  pictures = [];
  vi.stubGlobal('Image', function createImage() {
    const image = document.createElement('img');
    pictures.push(image);
    return image;
  });
});

// Once for all tests: the loader keeps its observer.
vi.stubGlobal(
  'IntersectionObserver',
  class {
    constructor(callback: (entries: object[]) => void) {
      reportView = (target, isIntersecting) => callback([{ target, isIntersecting }]);
    }
    observe() {}
    unobserve() {}
  },
);

afterEach(() => vi.useRealTimers());

const isDropped = (picture: HTMLImageElement | undefined) => picture?.getAttribute('src') === '';
const asked = () => pictures.map((picture) => picture.getAttribute('src'));
const finish = (picture: HTMLImageElement | undefined, event: 'load' | 'error') =>
  act(async () => picture?.dispatchEvent(new Event(event)));
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

function Thumb(props: Partial<ThumbnailFile>) {
  const file = { path: '/a b.jpg', modifiedTime: 7, ...props };
  return <ThumbnailImage thumbnail={useThumbnail(file)} name={file.path} fallback="No preview" />;
}

test('a thumbnail that cannot be made is tried six times, and once more when the server was away', async () => {
  const events = serveEvents();
  render(<Thumb />);
  await pass(0);
  for (let retry = 0; retry < 5; retry++) {
    await finish(pictures.at(-1), 'error');
    expect(screen.queryByText('No preview')).toBeNull();
    await pass(3000);
  }
  await finish(pictures.at(-1), 'error');
  expect(screen.getByText('No preview')).toBeTruthy();
  const address = '/api/thumbnails?path=%2Fa%20b.jpg&t=7';
  expect(asked()).toEqual([address, ...[1, 2, 3, 4, 5].map((retry) => `${address}&r=${retry}`)]);

  act(() => [events.breakOff(), events.connect()]);
  await pass(0);
  await finish(pictures[6], 'load');
  expect(screen.getByRole('img').firstElementChild).toBe(pictures[6]);
});

test('while the drive is away one failure is enough; when it is back the tile tries again', async () => {
  const { rerender } = render(<Thumb sourceUnavailable="missing" />);
  await pass(0);
  await finish(pictures[0], 'error');
  expect(screen.getByText('No preview')).toBeTruthy();
  rerender(<Thumb />);
  await pass(0);
  await finish(pictures[1], 'load');
  expect(screen.queryByText('No preview')).toBeNull();
  expect(screen.getByRole('img').firstElementChild).toBe(pictures[1]);
});

test('the old picture of a rewritten file stays until the new one is there, and its element stays', async () => {
  const { rerender } = render(<Thumb />);
  await pass(0);
  await finish(pictures[0], 'load');
  rerender(<Thumb modifiedTime={8} />);
  await pass(0);
  expect(screen.getByRole('img').firstElementChild).toBe(pictures[0]);
  await finish(pictures[1], 'load');
  expect([...screen.getByRole('img').children]).toEqual([pictures[1]]);
  expect(screen.getByRole('img').firstElementChild).toBe(pictures[0]);
});

test('a tile that is scrolled away drops its request, or keeps its picture for its return', async () => {
  const first = render(<Thumb />);
  await pass(0);
  first.unmount();
  expect(isDropped(pictures[0])).toBe(true);

  const second = render(<Thumb />);
  await pass(0);
  await finish(pictures[1], 'load');
  second.unmount();
  render(<Thumb />);
  expect(screen.getByRole('img').firstElementChild).toBe(pictures[1]);
  expect(pictures).toHaveLength(2);
});

test('hundreds of passed tiles do not take back all their requests, which would cost the connection', async () => {
  for (let tile = 0; tile < 400; tile++) {
    const { unmount } = render(<Thumb path={`/${tile}.jpg`} />);
    await pass(0);
    unmount();
  }
  const taken = pictures.filter(isDropped).length;
  expect(taken).toBeGreaterThan(200);
  expect(taken).toBeLessThan(350);

  // What loaded on is there when its tile returns.
  const passed = pictures.at(-1);
  const path = new URL(passed!.src).searchParams.get('path')!;
  await finish(passed, 'load');
  render(<Thumb path={path} />);
  expect(screen.getByRole('img').firstElementChild).toBe(passed);
  for (const picture of pictures) await finish(picture, 'load');
});

test('a picture loaded ahead is there with its tile, and one that failed is left to its tile', async () => {
  const addresses = ['good', 'bad'].map((name) => `/api/thumbnails?path=${name}&t=7`);
  vi.mocked(fetchPictures).mockResolvedValue(['data:image/jpeg;base64,AAAA', null]);
  for (let row = 0; row < 2; row++) {
    loadPicturesAhead(addresses);
    await pass(0);
  }
  expect(vi.mocked(fetchPictures).mock.calls).toEqual([[addresses]]);

  render(['good', 'bad'].map((path) => <Thumb key={path} path={path} />));
  expect(screen.getByRole('img', { name: 'good' }).firstElementChild).toBe(pictures[0]);
  await pass(0);
  expect(asked()).toEqual(['data:image/jpeg;base64,AAAA', addresses[1]]);
  await finish(pictures[1], 'load');
});

test('of a crowd, those in view are loaded first and only a few at a time', async () => {
  const paths = Array.from({ length: 20 }, (_, at) => `/${at}`);
  const { unmount } = render(paths.map((path) => <Thumb key={path} path={path} />));
  await pass(0);
  expect(pictures).toHaveLength(0);
  reportView(screen.getByRole('img', { name: '/0' }), false);
  expect(pictures).toHaveLength(12);
  reportView(screen.getByRole('img', { name: '/19' }), true);
  await finish(pictures[0], 'load');
  expect(pictures.at(-1)?.getAttribute('src')).toContain('path=%2F19&');
  expect(pictures).toHaveLength(13);
  unmount();
  for (const picture of pictures) await finish(picture, 'load');
});

// Last, for its press holds for all addresses from then on.
test('what the browser has kept under an address stands neither for the next of a burst nor for a new thumbnail', async () => {
  const addresses: (string | null | undefined)[] = [];
  const load = async () => {
    await pass(0);
    addresses.push(pictures.at(-1)?.getAttribute('src'));
    await finish(pictures.at(-1), 'load');
  };
  const { rerender } = render(null);
  // A search knows no size.
  for (const file of [{ size: 100 }, { size: 101 }, { size: 0, number: 1 }, { size: 0, number: 2 }]) {
    rerender(<Thumb {...file} />);
    await load();
  }
  expect(new Set(addresses).size).toBe(4);

  serve({ 'POST /api/thumbnails/clear-folder': () => ({ cleared: 1 }) });
  await act(() => clearFolderThumbnails('/'));
  await load();
  expect(new Set(addresses).size).toBe(5);
});
