/* Whole runs to the Adobe stand-in, through the running server and the real Chrome. */
import { mkdirSync, statSync } from 'node:fs';
import { afterAll, afterEach, beforeAll, beforeEach, expect, vi } from 'vitest';
import type { PipelineEvent, PipelineRequest } from '../../../common/jobs/pipeline';
import type { ImageMetadata } from '../../../common/library/records';
import { stopAllRuns } from '../../../server/lib/turns/run-slot';
import { readMetadata } from '../../../server/services/metadata/embedded/embedded-import';
import { saveMetadataCache } from '../../../server/services/metadata/metadata-index';
import {
  clearHistoryByAgency,
  getHistoryByAgency,
} from '../../../server/services/schedule/submission-history';
import { getDb } from '../../../server/services/storage/database';
import { type SavedCookie, writeSavedCookies } from '../../../server/submission/browser/cookies';
import { PROFILE_DIRS, resolveProfileDir } from '../../../server/submission/browser/profiles';
import { followEvents } from '../../event-frames';
import { at, call, JSON_HEADERS, library, post, runLibraryServer, write } from '../../server/running-library';
import type { AdobeStandIn } from '../../stand-ins/adobe';
import { type Beside, startStandIns } from '../../stand-ins/starter';
import { idleChromes } from './kept-chrome';

export const SUBMIT = 'POST /en/content/submit';
/** A Chrome that hangs at its start is started again after a minute. */
export const PATIENT = { timeout: 150_000 };
export const HOUR_MS = 3_600_000;

export let adobe: AdobeStandIn;

export function runAgainstAdobe(): void {
  let beside: Beside<'adobe'>;
  runLibraryServer();

  beforeAll(async () => {
    beside = await startStandIns(['adobe']);
    adobe = beside.standIns.adobe;
    mkdirSync(resolveProfileDir(PROFILE_DIRS.adobe), { recursive: true });
    vi.useFakeTimers({ toFake: ['Date'] });
  });
  beforeEach(async () => {
    // The program remembers names for a while and ids for good.
    vi.setSystemTime(Date.now() + HOUR_MS);
    const { nextId } = adobe.state;
    adobe.reset();
    adobe.state.nextId = nextId;
    await signIn();
    clearHistoryByAgency('adobe');
    getDb().exec("DELETE FROM adobe_submissions; DELETE FROM settings WHERE key LIKE 'unfinished.%'");
  });
  afterEach(async () => {
    await stopAllRuns();
    await expect.poll(() => beside.chrome?.running().length, PATIENT).toBe(idleChromes());
  });
  afterAll(async () => {
    vi.useRealTimers();
    await beside.close();
  });
}

export const signIn = () => writeSavedCookies(PROFILE_DIRS.adobe, [adobe.sessionCookie() as SavedCookie]);

export async function described(name: string, fields: Partial<ImageMetadata> = {}): Promise<string> {
  const path = write(at(name));
  const texts = { title: `Title of ${name}`, description: 'Waves at dusk', keywords: ['sea', 'sky'] };
  saveMetadataCache(path, statSync(path).mtimeMs, { ...(await readMetadata(path)), ...texts, ...fields });
  return path;
}

export async function photos(...names: string[]): Promise<void> {
  for (const name of names) await described(name);
}

/** Runs to the end, with Auto Submit on. `react` hears each line as it is told. */
export async function run(
  request: Partial<PipelineRequest> = {},
  react: (line: string) => unknown = () => {},
) {
  const body = JSON.stringify({ folder: library, dryRun: false, headless: true, ...request });
  const answer = await call('/api/microstock/adobe/pipeline/start', {
    method: 'POST',
    headers: JSON_HEADERS,
    body,
  });
  const events: PipelineEvent[] = [];
  for await (const event of followEvents<PipelineEvent>(answer)) {
    events.push(event);
    if ('message' in event) await react(event.message);
  }
  const lines = events.flatMap((event) =>
    'message' in event ? event.message : 'error' in event ? event.error : [],
  );
  return {
    summary: events.flatMap((event) => ('summary' in event && event.summary) || [])[0],
    errors: events.flatMap((event) => (event.type === 'pipeline:error' ? event.error : [])),
    said: lines.join('\n'),
  };
}

export const stop = () => post('/api/microstock/adobe/pipeline/stop', {});

/** Oldest first. */
export const history = () => getHistoryByAgency('adobe').sort((one, other) => one.id - other.id);

export const sorted = (place: Parameters<AdobeStandIn['names']>[0]) => adobe.names(place).sort();

export const storedIds = () =>
  getDb()
    .prepare("SELECT file_id FROM adobe_submissions WHERE status = 'submitted' ORDER BY file_id")
    .pluck()
    .all();

/** Exactly what the portal has in review is stored as submitted, under the portal's id. */
export function expectAgreement(): void {
  expect(storedIds()).toEqual(adobe.entries('review').map(({ id }) => String(id)));
}
