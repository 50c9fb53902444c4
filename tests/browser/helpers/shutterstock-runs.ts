/* Whole runs to the Shutterstock stand-in, through the running server and the real Chrome. */
import { mkdirSync, mkdtempSync, readdirSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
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
import { storeReadOf } from '../../../server/services/status-controller';
import { forgetUnfinished, listUnfinished } from '../../../server/services/storage/unfinished-work';
import type { SavedCookie } from '../../../server/submission/browser/cookies';
import { writeSavedCookies } from '../../../server/submission/browser/cookies';
import { PROFILE_DIRS, resolveProfileDir } from '../../../server/submission/browser/profiles';
import { followEvents } from '../../event-frames';
import { at, call, JSON_HEADERS, library, runLibraryServer, write } from '../../server/running-library';
import type { ShutterstockStandIn } from '../../stand-ins/shutterstock';
import { type Beside, startStandIns } from '../../stand-ins/starter';
import { idleChromes } from './kept-chrome';
import { pauses } from './shutterstock-haste';

export let portal: ShutterstockStandIn;
export let chrome: NonNullable<Beside<'shutterstock'>['chrome']>;

export const LIST = 'GET /api/next/media/list';
export const BAD_GATEWAY = { status: 502, body: '<h1>Bad Gateway</h1>' };
export const KEYWORDS = ['sea', 'sand', 'sky', 'wave', 'coast', 'summer', 'travel'];
const HOUR_MS = 3_600_000;

export function runAgainstShutterstock(): void {
  let beside: Beside<'shutterstock'>;
  let temporary: string;
  runLibraryServer();

  beforeAll(async () => {
    // A temporary folder of our own shows what a run leaves behind.
    temporary = mkdtempSync(join(tmpdir(), 'corvalo-runs-'));
    vi.stubEnv('TMPDIR', temporary).stubEnv('CVO_SECRET_STORAGE', 'off');
    vi.useFakeTimers({ toFake: ['Date'] });
    beside = await startStandIns(['shutterstock']);
    portal = beside.standIns.shutterstock;
    chrome = beside.chrome as typeof chrome;
  });

  beforeEach(async () => {
    vi.clearAllMocks();
    pauses.during = () => {};
    // The program remembers names for a while, and accepted ids for good.
    vi.setSystemTime(Date.now() + HOUR_MS);
    const { nextId, nextMediaId } = portal.state;
    portal.reset();
    // A Chrome that is kept would no longer count as running.
    if (idleChromes() === 0) chrome.reset();
    Object.assign(portal.state, { nextId, nextMediaId });
    // These must outlast every run. They also spare the wait for a card on an empty page.
    portal.add('draft.jpg');
    portal.add('draft.mp4');
    clearHistoryByAgency('shutterstock');
    for (const { id } of listUnfinished('shutterstock-submit')) forgetUnfinished('shutterstock-submit', id);
    mkdirSync(resolveProfileDir(PROFILE_DIRS.shutterstock), { recursive: true });
    await signIn();
  });

  afterEach(async () => {
    await stopAllRuns();
    expect(portal.names('not-submitted')).toEqual(expect.arrayContaining(['draft.jpg', 'draft.mp4']));
    await expect.poll(() => chrome.running().length).toBe(idleChromes());
  });

  afterAll(async () => {
    vi.useRealTimers();
    await beside.close();
    vi.unstubAllEnvs();
    await rm(temporary, { recursive: true, force: true, maxRetries: 5 });
  });
}

const signIn = () => writeSavedCookies(PROFILE_DIRS.shutterstock, [portal.sessionCookie() as SavedCookie]);

/** Also signs in again, as the user would if his sign-in has run out by then. */
export async function later(days: number): Promise<void> {
  vi.setSystemTime(Date.now() + days * 24 * HOUR_MS);
  await signIn();
}

/** Files with all the metadata that the agency asks for. */
export async function described(names: string[], fields: Partial<ImageMetadata> = {}): Promise<string[]> {
  for (const name of names) {
    mkdirSync(dirname(at(name)), { recursive: true });
    const path = write(at(name));
    saveMetadataCache(path, statSync(path).mtimeMs, {
      ...(await readMetadata(path)),
      description: `A quiet morning at the sea, ${name.replace(/\W/g, ' ')}`,
      keywords: KEYWORDS,
      category: 'Nature',
      ...fields,
    });
  }
  return names;
}

export const photos = (count: number) =>
  described(Array.from({ length: count }, (_, index) => `p${index + 1}.jpg`));

/** Acts in the first pause in which the condition holds. */
export function once(condition: () => boolean, act: () => unknown): void {
  pauses.during = () => {
    if (!condition()) return;
    pauses.during = () => {};
    act();
  };
}

/** Runs to the end, with Auto Submit on. `react` hears each line as it is told. */
export async function run(
  files: string[],
  options: Partial<PipelineRequest> = {},
  react: (line: string) => unknown = () => {},
) {
  const response = await call('/api/microstock/shutterstock/pipeline/start', {
    method: 'POST',
    headers: JSON_HEADERS,
    body: JSON.stringify({ folder: library, files, dryRun: false, headless: true, ...options }),
  });
  expect(response.status).toBe(200);
  const events: PipelineEvent[] = [];
  for await (const event of followEvents<PipelineEvent>(response)) {
    events.push(event);
    if ('message' in event) await react(event.message);
  }
  expect(readdirSync(tmpdir()).filter((name) => name.startsWith('cvo-shutter-'))).toEqual([]);
  return {
    lines: events.flatMap((event) => ('message' in event ? event.message : [])),
    errors: events.flatMap((event) =>
      event.type === 'pipeline:error' ? `${event.stage}: ${event.error}` : [],
    ),
    uploads: events.filter((event) => event.type === 'pipeline:upload-progress'),
    summary: events.find((event) => event.type === 'pipeline:completed')?.summary,
  };
}

/** The id under which each file is stored as submitted, "no id", or nothing for a file without a status. */
export function stored(names: string[]): (string | undefined)[] {
  const statuses = storeReadOf('shutterstock').getStatusForFiles(names.map((name) => at(name)));
  return names.map((name) => {
    const entry = statuses.get(at(name));
    return entry?.status === 'submitted' ? (entry.fileId ?? 'no id') : entry?.status;
  });
}

export const cardOf = (name: string) => portal.assets().findLast((asset) => asset.originalFilename === name);
export const idsAtPortal = (names: string[]) => names.map((name) => cardOf(name)?.mediaId);

export const submissions = () =>
  portal.state.submissions.map(({ names, outcome }) => `${names.length} ${outcome}`);
export const wasAccepted = () => portal.state.submissions.some(({ outcome }) => outcome === 'accepted');

/** Oldest first, with file names in place of paths. */
export function history() {
  const rows = getHistoryByAgency('shutterstock').sort((one, other) => one.id - other.id);
  const names = (json: string | null) => json && (JSON.parse(json) as string[]).map((path) => basename(path));
  return rows.map((row) => ({
    ...row,
    counts: [row.submitted, row.failed, row.skipped],
    failed_files: names(row.failed_files),
    deferred_files: names(row.deferred_files),
    reasons: Object.values<{ kind: string }>(JSON.parse(row.failure_reasons ?? '{}')).map(({ kind }) => kind),
  }));
}
