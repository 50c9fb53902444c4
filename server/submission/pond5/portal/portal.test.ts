import { EventEmitter } from 'node:events';
import type { Browser, Page } from 'puppeteer-core';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { applyCsvOnPage, MAX_APPLY_CSV_BYTES, parseApplyResult } from './apply-csv';
import { submitSelectedClips } from './curator-submit';
import { joinClipRows, matchClipsByFilename } from './listing';
import { ensurePond5ProfileFree, isPond5ReviewWindowOpen, keepPond5BrowserOpen } from './review-window';
import { type UppyFile, watchTransfer } from './uploader';

const MINUTE = 60_000;
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it('joins the two tables, and takes the newest new clip of a name', () => {
  const row = (clipId: string, ...cells: string[]) => ({ clipId, cells });
  const clips = joinClipRows(
    [
      row('1', 'A.MP4'),
      row('2', 'a.mp4'),
      row('3', 'a.mp4'),
      row('4', "Ann's pier.mp4", '29.97'),
      row('5', 'x y.mp4'),
    ],
    [
      row('1', '1', 'Pier [2024]', 'At dusk', '[ 7 ] sea'),
      row('2'),
      row('3'),
      row('4', 'Title', '[21]'),
      row('5'),
    ],
    ["ann's  PIER.mp4"],
  );
  expect(clips).toMatchObject([
    { originalFilename: 'A.MP4', title: 'Pier [2024]', description: 'At dusk', keywordCount: 7 },
    { keywordCount: 0 },
    {},
    { originalFilename: "Ann's pier.mp4", title: '', keywordCount: 21 },
    { originalFilename: '' },
  ]);
  expect([...matchClipsByFilename(clips, new Set(['1']), new Set(['a.mp4']))]).toEqual([['a.mp4', clips[1]]]);
});

describe('the transfer', () => {
  const watch = async (at: (minutes: number) => UppyFile[] | undefined, signal?: AbortSignal) => {
    const start = Date.now();
    const minutes = () => (Date.now() - start) / MINUTE;
    const watching = watchTransfer(['a.mp4', 'b.mp4'], async () => at(minutes()), signal);
    await vi.runAllTimersAsync();
    return { ...(await watching), minutes: Math.round(minutes()) };
  };
  const files = (state: UppyFile['state'], bytesSent: number): UppyFile[] => [
    { name: 'A.MP4', state: 'complete', bytesSent: 9 },
    { name: 'b.mp4', state, bytesSent },
  ];
  const BOTH = ['a.mp4', 'b.mp4'];

  it('tells what may get through unseen: the next in line, and what failed at its very end', async () => {
    const names = Array.from({ length: 14 }, (_, place) => `${place}.jpg`);
    const file = (place: number, state: UppyFile['state'], bytesSent: number): UppyFile => ({
      name: `${place}.jpg`,
      state,
      bytesSent,
      size: 10,
    });
    const seen = [
      file(0, 'complete', 10),
      file(1, 'failed', 9),
      file(2, 'failed', 3),
      file(3, 'unfinished', 1),
    ];
    const told: unknown[] = [];
    const watching = watchTransfer(
      names,
      async () => seen,
      undefined,
      (files) => told.push(files),
    );
    await vi.runAllTimersAsync();
    await watching;
    expect(told).toEqual([
      { complete: ['0.jpg'], doubtful: ['1.jpg', ...names.slice(3, 13)] },
      { complete: ['0.jpg'], doubtful: ['1.jpg'], isOver: true },
    ]);
  });

  it.each([
    [8e6, ['a.jpg', 'b.jpg']],
    [90e6, ['a.jpg', 'b.jpg', 'c.mp4']],
  ])(
    'after a stop doubts what may have got through unseen where %i bytes did so before',
    async (moved, doubtful) => {
      const sizes = { 'first.jpg': moved, 'a.jpg': 20e6, 'b.jpg': 20e6, 'c.mp4': 200e6, 'd.mp4': 900e6 };
      const stop = new AbortController();
      setTimeout(() => stop.abort(), 1000);
      const read = async () =>
        Object.entries(sizes).map(([name, size]): UppyFile => {
          const isFirst = name === 'first.jpg';
          return { name, state: isFirst ? 'complete' : 'unfinished', bytesSent: isFirst ? size : 0, size };
        });
      const told: unknown[] = [];
      const watching = watchTransfer(Object.keys(sizes), read, stop.signal, (files) => told.push(files));
      await vi.runAllTimersAsync();
      await watching;
      expect(told.at(-1)).toEqual({ complete: ['first.jpg'], doubtful, isOver: true });
    },
  );

  it('lasts as long as bytes move', async () => {
    const result = await watch((minutes) => files(minutes < 33 ? 'unfinished' : 'complete', minutes));
    expect(result).toEqual({ uploadedNames: BOTH, completedNames: BOTH, failedNames: [], minutes: 33 });
  });

  it('fails a file 15 minutes after its last progress, also when the uploader has gone since', async () => {
    const result = await watch((minutes) => (minutes < 10 ? files('unfinished', minutes) : undefined));
    expect(result).toMatchObject({ uploadedNames: ['a.mp4'], failedNames: ['b.mp4'], minutes: 25 });
  });

  it('gives the uploader time to go on when the computer has slept', async () => {
    setTimeout(() => vi.setSystemTime(Date.now() + 9 * 60 * MINUTE), MINUTE);
    const result = await watch((minutes) => files(minutes < 9 * 60 + 3 ? 'unfinished' : 'complete', 1));
    expect(result).toMatchObject({ completedNames: BOTH, failedNames: [] });
  });

  it('leaves files to the listing when the uploader never says anything', async () => {
    expect(await watch(() => undefined)).toMatchObject({ uploadedNames: BOTH, completedNames: [] });
  });

  it('does not count what a stop has cut off', async () => {
    const stop = new AbortController();
    setTimeout(() => stop.abort(), MINUTE);
    const result = await watch(() => files('unfinished', 1), stop.signal);
    expect(result).toMatchObject({ uploadedNames: ['a.mp4'], failedNames: [], minutes: 1 });
  });
});

it.each([
  ['Updated 1 clip\nupdated 2 clips', 3, true],
  ['Operation was successful', null, true],
  ['No rows to update', null, false],
])('reads the apply result %j', (text, updated, success) => {
  expect(parseApplyResult(text)).toEqual({ updated, success });
});

it('measures the CSV in bytes', async () => {
  const csv = 'é'.repeat(MAX_APPLY_CSV_BYTES / 2 + 1);
  await expect(applyCsvOnPage({} as Page, csv, [])).rejects.toThrow('split the batch');
});

it.each([
  [2, true, 2],
  [2, false, 0],
  [0, true, 0],
])('with %i ticks and a failed click, navigation %s, submits %i', async (ticks, navigates, submitted) => {
  // The controls are missing at the first look.
  const $ = vi.fn(async (): Promise<unknown> => ({})).mockResolvedValueOnce(null);
  const page = Object.assign(new EventEmitter(), {
    $,
    url: () => 'https://www.pond5.com/index.php?page=my_uploads',
    $$eval: async () => ticks,
    select: async () => [],
    evaluate: () => Promise.reject(new Error('Target closed')),
    waitForNavigation: () => (navigates ? Promise.resolve(null) : Promise.reject(new Error('Timeout'))),
  });
  const submitting = submitSelectedClips(page as unknown as Page, () => {});
  await vi.runAllTimersAsync();
  expect(await submitting).toBe(submitted);
});

it('closes a Chrome without tabs after the grace, and starts none over one that lives on', async () => {
  let tabs = 1;
  const child = { exitCode: null as number | null, signalCode: null };
  const browser = Object.assign(new EventEmitter(), {
    connected: true,
    targets: () => Array.from({ length: tabs }, () => ({ type: () => 'page' })),
    process: () => child,
    close: vi.fn(async () => {}),
  });
  const closeLastTab = () => {
    tabs = 0;
    browser.emit('targetdestroyed');
  };
  keepPond5BrowserOpen(browser as unknown as Browser);
  closeLastTab();
  tabs = 1;
  await vi.advanceTimersByTimeAsync(5000);
  await expect(ensurePond5ProfileFree()).rejects.toThrow('is still open');
  expect(browser.close).not.toHaveBeenCalled();

  closeLastTab();
  await vi.advanceTimersByTimeAsync(2000);
  expect([isPond5ReviewWindowOpen(), browser.close.mock.calls.length]).toEqual([false, 1]);
  const refusal = ensurePond5ProfileFree().catch((error: Error) => error.message);
  await vi.advanceTimersByTimeAsync(2000);
  expect(await refusal).toBe('submission.browser.launchFailed');
  child.exitCode = 0;
  await expect(ensurePond5ProfileFree()).resolves.toBeUndefined();
});
