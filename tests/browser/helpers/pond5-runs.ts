/* Whole runs to the Pond5 stand-in, through the running server and the real Chrome. */
import { readdirSync } from 'node:fs';
import { afterAll, afterEach, beforeAll, beforeEach, expect, vi } from 'vitest';
import type { PipelineEvent } from '../../../common/jobs/pipeline';
import { getAppDataDir } from '../../../server/lib/app-data-dir';
import { stopAllRuns } from '../../../server/lib/turns/run-slot';
import { batchGetUploadRecords } from '../../../server/services/status-controller/upload-records';
import { getDb } from '../../../server/services/storage/database';
import { eventsIn } from '../../event-frames';
import { at, call, library, post, runLibraryServer, write } from '../../server/running-library';
import type { Pond5StandIn } from '../../stand-ins/pond5';
import { type Beside, startStandIns } from '../../stand-ins/starter';
import { lastOpenedPage } from './hurried-page';
import { idleChromes } from './kept-chrome';
import { hooks } from './pond5-pauses';

export const PATIENT = { timeout: 60_000 };

export let beside: Beside<'pond5'>;
export let pond5: Pond5StandIn;

export function runAgainstPond5(): void {
  runLibraryServer();

  beforeAll(async () => {
    beside = await startStandIns(['pond5']);
    pond5 = beside.standIns.pond5;
    vi.useFakeTimers({ toFake: ['Date'] });
  });
  afterAll(async () => {
    vi.useRealTimers();
    await beside.close();
  });
  beforeEach(async () => {
    getDb().exec("DELETE FROM settings WHERE key LIKE 'unfinished.in-transit:%'");
    pond5.reset();
    await beside.signIn();
    getDb().exec('DELETE FROM untracked_uploads');
    Object.assign(hooks, { inPause: () => {}, user: 'idle' });
  });
  afterEach(async () => {
    await stopAllRuns();
    await expect.poll(() => beside.chrome?.running().length, PATIENT).toBe(idleChromes());
    expect(readdirSync(getAppDataDir()).filter((name) => name.startsWith('pond5-apply-'))).toEqual([]);
  });
}

/** The uploader sends one file after the other, so all before that one are through. */
export const hasStalled = () =>
  lastOpenedPage()?.evaluate(
    `window.uppyInstance?.getFiles().some((file) => file.name.startsWith('stall-') && file.progress.percentage === 50)`,
  );
export const ask = (route: string, body = {}) => post(`/api/pond5/${route}`, body);
export const start = (files: string[], more = {}) => ask('upload-apply', { folder: library, files, ...more });
export const recorded = (names: string[]) =>
  names.filter((name) => batchGetUploadRecords(getDb(), [at(name)]).untracked.has(at(name)));

export function described(names: string[], keywordCount = 21): string[] {
  const keywords = JSON.stringify(Array.from({ length: keywordCount }, (_, place) => `word${place}`));
  const insert = getDb().prepare(
    'INSERT INTO image_metadata (file_path, file_mtime, title, description, keywords) VALUES (?, 1, ?, ?, ?)',
  );
  for (const name of names) insert.run(write(at(name)), `Title of ${name}`, 'A pier', keywords);
  return names;
}

/** Reads the stream to its end, which is the run's. */
export async function ended() {
  const text = await (await call('/api/pond5/events')).text();
  const events = eventsIn<PipelineEvent & Record<string, unknown>>(text);
  const last = events.find(({ stage }) => stage === 'completed' || stage === 'error');
  return {
    text,
    said: last?.message ?? last?.error,
    outcome: last?.outcome,
    summary: events.at(-1)?.summary,
  };
}

export async function run(files: string[], more = {}) {
  expect(await start(files, more)).toEqual([202, { started: true }]);
  return ended();
}
