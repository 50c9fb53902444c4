/*
 * Runs model downloads against a local host, with a three-file entry whose weights are random
 * bytes. Each test sets what the host serves, or what a partial file already holds, then compares
 * the result, the files on disk and the Range headers the host saw. The host, its request list and
 * `reports` are shared, so they are reset before each test.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { afterAll, beforeEach, expect, it, vi } from 'vitest';
import type { ProvisionProgress } from '../../../../common/ai/llamacpp';
import { type HostedFile, startDownloadHost } from '../../../../tests/stand-ins/models/llamacpp-downloads';
import { freeSpaceBytes } from '../../core/download/disk';
import { CATALOGUE, entryStatus, filePath, modelsDir } from '../catalogue';
import { downloadLlamacppEntry, removeLlamacppModels } from './model-download';

// The real functions go on working; a test can replace the answer of a single call.
vi.mock('../../core/download/disk', { spy: true });

const host = await startDownloadHost();
const weights = randomBytes(200_000);
const commit = 'a'.repeat(40);
const entry = {
  ...CATALOGUE[0]!,
  gguf: { repo: 'a/one', commit, filename: 'model', bytes: weights.length },
  mmproj: { repo: 'b/two', commit, filename: 'projector', bytes: 20 },
  draft: { repo: 'a/one', commit, filename: 'drafter', bytes: 10 },
};
/**
 * Must match the name the downloader gives its unfinished files, or the resume tests would plant a
 * file nobody reads.
 */
const partial = `${filePath(entry.gguf)}.part`;
let reports: ProvisionProgress[];

const change = (name: string, more: Partial<HostedFile>) => Object.assign(host.files.get(name)!, more);
/**
 * One item for each request for the weights; undefined stands for a request without a Range
 * header.
 */
const rangesAsked = () =>
  host.requests.filter(({ path }) => path.endsWith('/model')).map(({ range }) => range);
const hasWeights = () => readFileSync(filePath(entry.gguf)).equals(weights);

function download({ stopAt = '' } = {}) {
  const stop = new AbortController();
  // Aborts from within a progress report, so the cancel falls while that file is in transfer. The
  // empty default matches no file name.
  const report = (progress: ProvisionProgress) => {
    reports.push(progress);
    if (progress.file === stopAt) stop.abort();
  };
  return downloadLlamacppEntry(entry, report, stop.signal, undefined, host.url);
}

function leavePartial(content: Buffer): void {
  mkdirSync(dirname(partial), { recursive: true });
  writeFileSync(partial, content);
}

beforeEach(() => {
  rmSync(modelsDir(), { recursive: true, force: true });
  host.files.set('model', { content: weights });
  host.files.set('projector', { content: randomBytes(20) });
  host.files.set('drafter', { content: randomBytes(10) });
  host.requests.length = 0;
  reports = [];
});

afterAll(host.close);

it('fetches each file once, also for two callers, and removes them all', async () => {
  // The second call waits in the queue and then finds nothing missing: 200,000 + 20 + 10 bytes for
  // the first, 0 for the second.
  expect(await Promise.all([download(), download()])).toEqual([
    { id: entry.id, bytesFetched: 200_030, draftPresent: true, noResumeSupport: false },
    { id: entry.id, bytesFetched: 0, draftPresent: true, noResumeSupport: false },
  ]);
  expect([hasWeights(), rangesAsked()]).toEqual([true, [undefined]]);
  expect(reports.at(-1)).toEqual({ phase: 'verify', file: 'drafter', completed: 10, total: 10 });
  expect([await removeLlamacppModels(), await removeLlamacppModels()]).toEqual([200_030, 0]);
});

it('continues after a cancel where it was', async () => {
  change('model', { fault: 'stall' });
  await expect(download({ stopAt: 'model' })).rejects.toMatchObject({ reason: 'write-failed' });
  // How much arrived before the cancel varies, so the expected figures are derived from the file.
  const held = readFileSync(partial).length;
  change('model', { fault: undefined });
  expect(await download()).toMatchObject({ bytesFetched: 200_030 - held, noResumeSupport: false });
  expect([hasWeights(), rangesAsked()]).toEqual([true, [undefined, `bytes=${held}-`]]);
});

it('starts over, and says so, when the hub cannot continue', async () => {
  leavePartial(weights.subarray(0, 1000));
  change('model', { fault: 'ignore-range' });
  expect(await download()).toMatchObject({ noResumeSupport: true });
  expect([hasWeights(), reports[0]?.notice]).toEqual([true, 'no-resume-support']);
});

// 200,000 bytes held need only verification, hence no request. 400,000 cannot be the start of the
// file, so it is deleted and fetched from zero.
it.each([
  ['whole', weights, []],
  ['too long', Buffer.concat([weights, weights]), [undefined]],
])('does not ask for the rest of a partial file that is %s', async (_, content, ranges) => {
  leavePartial(content);
  await download();
  expect([hasWeights(), rangesAsked()]).toEqual([true, ranges]);
});

// Without a length the wrong size shows only once the body has arrived, so that case reaches the
// later check.
it.each<[string, Partial<HostedFile>, string]>([
  ['damaged', { digest: 'f'.repeat(64) }, 'Digest mismatch for model'],
  ['replaced', { content: Buffer.from('newer') }, 'the model hub has 5 bytes, Corvalo expects 200000'],
  ['replaced, of untold size', { content: Buffer.from('newer'), fault: 'no-length' }, 'has 5 bytes'],
])('keeps nothing of a model that is %s', async (_, fault, text) => {
  change('model', fault);
  await expect(download()).rejects.toThrow(text);
  expect([existsSync(partial), existsSync(filePath(entry.gguf))]).toEqual([false, false]);
});

it('does without a drafter that fails, unless that was a cancel', async () => {
  change('drafter', { fault: 'stall' });
  await expect(download({ stopAt: 'drafter' })).rejects.toThrow('Write failed for drafter');
  change('drafter', { fault: 'error' });
  // The weights and projector are in place from the cancelled attempt; only the drafter is tried
  // again.
  expect(await download()).toMatchObject({ draftPresent: false });
  expect(entryStatus(entry).installed).toBe(true);
});

it('wants room for what is missing and some more, before it asks anybody', async () => {
  leavePartial(weights.subarray(0, 1000));
  // 200,030 bytes less the 1,000 held, plus the 256 MiB of slack. One byte less must fail, the
  // exact amount must pass.
  const needed = 199_030 + 256 * 1024 * 1024;
  vi.mocked(freeSpaceBytes)
    .mockResolvedValueOnce(needed - 1)
    .mockResolvedValueOnce(needed);
  await expect(download()).rejects.toMatchObject({
    reason: 'disk-space',
    message: 'Needs 1 GB free; 0 GB available.',
  });
  // Not even the file listing was requested.
  expect(host.requests).toEqual([]);
  await download();
});
