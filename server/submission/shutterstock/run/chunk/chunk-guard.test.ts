import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { clockTime } from '../../../../../common/local-time';
import { openMemoryDatabase } from '../../../../../tests/memory-database';
import { closeDatabase } from '../../../../services/storage/database';
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import { emptySummary } from '../../../core/run-voice';
import { rememberedKeys } from '../../../core/same-name/portal-session-memory';
import type { AwaitingRead } from '../../portal/awaiting-read';
import type { BatchFile } from '../../portal/batch-files';
import { recordUploading, SHUTTER_AGENCY } from './arrival-notes';
import { type GuardOptions, guardShutterstockChunk } from './chunk-guard';
import { prepareShutterstockChunk } from './chunk-prepare';
import { type Settlement, settleShutterstockChunk } from './chunk-settle';

const NAME = 'a.b.jpg';
const MINUTE = 60_000;
const MAY_ARRIVE = 'earlier-same-name-may-arrive';

beforeAll(() => void openMemoryDatabase());
afterAll(closeDatabase);

let clock = 0;
beforeEach(() => {
  clock += 60 * MINUTE;
  vi.useFakeTimers({ now: clock });
  rememberedKeys(SHUTTER_AGENCY);
});
afterEach(() => vi.useRealTimers());

function listOf(...ids: string[]): AwaitingRead {
  return {
    complete: true,
    records: ids.map((id) => ({ id, originalFilename: 'A.B.png' })),
    serverOffsetMs: 0,
    pages: 1,
  };
}

const UNREAD: AwaitingRead = { ...listOf(), complete: false, reason: 'HTTP 401 on page 1' };

async function guard(
  list: () => AwaitingRead = listOf,
  more: Partial<GuardOptions> = {},
  onPage = (): string[] => [],
) {
  const lines: string[] = [];
  const guarding = guardShutterstockChunk({
    gate: {
      readAwaiting: async () => list(),
      readNotSubmittedNames: async () => ({ complete: true, names: onPage() }),
    },
    mediaType: 'photo',
    names: [NAME],
    sameNames: { lastWhole: {}, hasLoggedFields: true },
    signal: new AbortController().signal,
    onLog: (line) => lines.push(line),
    ...more,
  });
  await vi.runAllTimersAsync();
  const result = await guarding;
  if (result.kind === 'aborted') return { verdict: 'aborted' };
  return {
    verdict: result.refused[0]?.kind ?? (result.unchecked.length > 0 ? 'unchecked' : 'clean'),
    line: lines.at(-1),
  };
}

const ended = (file: Partial<BatchFile>) => ({
  files: new Map([[NAME, { state: 'waiting' as const, ...file }]]),
});

function sent(end: Partial<Settlement>): void {
  recordUploading('photo', `/p/${NAME}`);
  settleShutterstockChunk({
    mediaType: 'photo',
    result: ended({}),
    stopped: false,
    stranded: false,
    reachedNames: [NAME],
    noByteFailures: [],
    ...end,
  });
}

describe('a name that was sent before and is not listed', () => {
  it.each<[string, Partial<Settlement>, number, string]>([
    ['never seen', {}, 14, MAY_ARRIVE],
    ['never seen', {}, 15, 'clean'],
    ['seen', { result: ended({ wasSeen: true }) }, 0, 'clean'],
    ['settled', { result: ended({ state: 'submitted' }) }, 0, 'clean'],
    ['settled by a stopped batch', { result: ended({ state: 'submitted' }), stopped: true }, 0, MAY_ARRIVE],
    ['still queued at a stop', { noByteFailures: [NAME], stopped: true }, 0, 'clean'],
    ['stranded', { stranded: true }, 1, MAY_ARRIVE],
    ['stranded', { stranded: true }, 2, 'clean'],
  ])('%s %j, %i minutes later: %s', async (_, end, minutes, verdict) => {
    sent(end);
    vi.advanceTimersByTime(minutes * MINUTE);
    expect((await guard()).verdict).toBe(verdict);
  });

  it('is released only by a complete read of its own media type', async () => {
    sent({ result: ended({ wasSeen: true }) });
    expect((await guard(listOf, { mediaType: 'video' })).verdict).toBe('clean');
    expect((await guard(() => ({ ...listOf(), complete: false }))).verdict).toBe(MAY_ARRIVE);
  });
});

it('lets a name go with a warning when the list cannot be read', async () => {
  expect(await guard(() => UNREAD)).toEqual({
    verdict: 'unchecked',
    line: expect.stringContaining(`(HTTP 401 on page 1) — uploading anyway: ${NAME}`),
  });
});

describe('a name whose copy was just accepted', () => {
  beforeEach(() => sent({ result: ended({ state: 'submitted', recordIds: ['5'] }) }));

  it('waits until list and page have let go of it', async () => {
    const list = () => (Date.now() < clock + 10_000 ? listOf('5') : listOf());
    const onPage = () => (Date.now() < clock + 20_000 ? [NAME] : []);
    expect(await guard(list, {}, onPage)).toEqual({
      verdict: 'clean',
      line: expect.stringMatching(/^Waited 20 s/),
    });
  });

  it('is refused after a minute of waiting, or at once beside a stranger', async () => {
    expect(await guard(() => listOf('5'))).toEqual({
      verdict: MAY_ARRIVE,
      line: expect.stringContaining('after 60 s'),
    });
    expect((await guard(() => listOf('5', '6'))).verdict).toBe('same-name-on-portal');
  });

  it('gets no verdict after a stop', async () => {
    const stop = new AbortController();
    setTimeout(() => stop.abort(), 7000);
    expect((await guard(() => listOf('5'), { signal: stop.signal })).verdict).toBe('aborted');
  });
});

/** Chunks of one file each. Answers why files were refused. */
async function prepareChunks(names: string[], list: () => AwaitingRead, openKeys = new Map()) {
  const errors: unknown[] = [];
  const run = {
    agency: 'shutterstock',
    emit: (event: object) => 'error' in event && errors.push(event.error),
    signal: new AbortController().signal,
    summary: emptySummary(),
    sameNames: { lastWhole: {}, hasLoggedFields: true },
    gate: { readAwaiting: async () => list(), readNotSubmittedNames: async () => ({}) },
  };
  for (const name of names) {
    const rows = [{ filename: name, absPath: `/p/${name}`, description: '' }];
    const chunk = { mediaType: 'photo', labelPrefix: '', rows };
    await prepareShutterstockChunk(run as never, chunk as never, { openKeys, reasons: new Map() });
  }
  return errors;
}

it.each([
  ['its upload', undefined, 16],
  ['a later click', 17, 17],
])('tells from when a name can be sent that may still arrive, by %s', async (_, toldAfter, minutes) => {
  // The minute is told without its seconds.
  vi.advanceTimersByTime(1000);
  recordUploading('photo', `/p/${NAME}`);
  const told = toldAfter && new Date(clock + toldAfter * MINUTE).toISOString();
  const openKeys = new Map(told ? [[shutterstockNameKey(NAME), told]] : []);
  const errors = await prepareChunks([NAME], listOf, openKeys);
  const from = clockTime(new Date(clock + minutes * MINUTE)).slice(0, 5);
  expect(errors).toEqual([expect.stringContaining(`It can be sent from ${from} on`)]);
});

it.each<[string, AwaitingRead[], number]>([
  ['that came after the run began', [listOf(), listOf('1')], 1],
  ['that was there all the time, when the list cannot be read any more', [listOf('1'), UNREAD], 1],
  ['that slips by between two pages', [listOf('1'), { ...listOf(), pages: 2 }, listOf('1')], 1],
  ['that its user has deleted meanwhile', [listOf('1'), listOf()], 0],
])('lets no file go over a card %s', async (_, lists, refused) => {
  const errors = await prepareChunks(['first.jpg', NAME], () => lists.shift() ?? listOf());
  expect(errors).toEqual(Array(refused).fill(expect.stringContaining('already has an unsubmitted file')));
});
