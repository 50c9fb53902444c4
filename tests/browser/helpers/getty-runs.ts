/* Whole runs to the Getty stand-in, through the running server and the real Chrome. */
import { mkdirSync, statSync } from 'node:fs';
import { basename, dirname } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, vi } from 'vitest';
import type { PipelineEvent, PipelineRequest } from '../../../common/jobs/pipeline';
import type { ImageMetadata } from '../../../common/library/records';
import type { DocumentsAnswer } from '../../../common/releases/documents';
import { GETTY_LANGUAGE_RESTORE_KEY } from '../../../common/settings-defaults';
import { stopAllRuns } from '../../../server/lib/turns/run-slot';
import { readMetadata } from '../../../server/services/metadata/embedded/embedded-import';
import { saveMetadataCache } from '../../../server/services/metadata/metadata-index';
import {
  clearHistoryByAgency,
  getHistoryByAgency,
} from '../../../server/services/schedule/submission-history';
import { gettyStoreRead } from '../../../server/services/status-controller';
import { deleteSetting, getSetting, setSetting } from '../../../server/services/storage/settings';
import { forgetUnfinished, listUnfinished } from '../../../server/services/storage/unfinished-work';
import { stopPipelineDirect } from '../../../server/submission/core/pipeline-runs';
import { followEvents } from '../../event-frames';
import { at, call, JSON_HEADERS, library, post, runLibraryServer, write } from '../../server/running-library';
import type { GettyStandIn } from '../../stand-ins/getty';
import { type Beside, startStandIns } from '../../stand-ins/starter';
import { pauses } from './getty-pauses';
import { idleChromes } from './kept-chrome';

export let portal: GettyStandIn;
export let chrome: NonNullable<Beside<'getty'>['chrome']>;

export function runAgainstGetty(): void {
  let beside: Beside<'getty'>;
  runLibraryServer();

  beforeAll(async () => {
    process.env.CVO_SECRET_STORAGE = 'off';
    vi.useFakeTimers({ toFake: ['Date'] });
    beside = await startStandIns(['getty']);
    portal = beside.standIns.getty;
    chrome = beside.chrome as typeof chrome;
  });

  beforeEach(async () => {
    portal.reset();
    // One that is kept still counts as running.
    if (idleChromes() === 0) chrome.reset();
    pauses.during = () => {};
    portal.state.preferences.locale = 'de-DE';
    clearHistoryByAgency('getty');
    for (const { id } of listUnfinished('getty-submit')) forgetUnfinished('getty-submit', id);
    deleteSetting(GETTY_LANGUAGE_RESTORE_KEY);
    setSetting('defaultCountry', 'Norway');
    setSetting('gettyApiUpload', 'false');
    setSetting('gettyKeywordSuggestions', 'false');
    setSetting('gettyMaxWaitMin', '60');
    await beside.signIn();
  });

  afterEach(async () => {
    await stopAllRuns();
    vi.unstubAllEnvs();
    await expect.poll(() => chrome.running().length).toBe(idleChromes());
  });

  afterAll(async () => {
    vi.useRealTimers();
    await beside.close();
  });
}

/** Files with all the metadata that the agency asks for. */
export async function described(names: string[], fields: Partial<ImageMetadata> = {}): Promise<string[]> {
  for (const name of names) {
    mkdirSync(dirname(at(name)), { recursive: true });
    const path = write(at(name));
    saveMetadataCache(path, statSync(path).mtimeMs, {
      ...(await readMetadata(path)),
      title: `Title of ${name}`,
      description: 'A quiet morning at the sea',
      keywords: ['sea', name],
      ...fields,
    });
  }
  return names;
}

/** The fields of a file that asks for the release of a new model. */
export async function releaseOf(fullLegalName: string): Promise<Partial<ImageMetadata>> {
  const [, created] = await post('/api/model-releases/models', { fullLegalName, dateOfBirth: '1990-01-02' });
  const { model } = created as { model: { id: number } };
  await post(`/api/model-releases/models/${model.id}/releases/import`, {
    purpose: 'Beach',
    shootDate: '2026-03-14',
    enhanced: true,
    dataUri: `data:application/pdf;base64,${btoa('signed')}`,
  });
  const { documents } = (await (await call('/api/model-releases/documents')).json()) as DocumentsAnswer;
  const own = documents.filter(({ models }) => models.some(({ id }) => id === model.id));
  return { modelRelease: true, gettyReleaseDocs: own.map(({ relativePath }) => relativePath) };
}

/** Runs to the end, with Auto Submit on. `react` hears each line as it is told. */
export async function run(
  files: string[],
  options: Partial<PipelineRequest> = {},
  react: (line: string) => unknown = () => {},
) {
  const request = { folder: library, files, dryRun: false, headless: true, ...options };
  const response = await call('/api/microstock/getty/pipeline/start', {
    method: 'POST',
    headers: JSON_HEADERS,
    body: JSON.stringify(request),
  });
  expect(response.status).toBe(200);
  const events: PipelineEvent[] = [];
  for await (const event of followEvents<PipelineEvent>(response)) {
    events.push(event);
    if ('message' in event) await react(event.message);
  }
  return {
    lines: events.flatMap((event) => ('message' in event ? event.message : [])),
    errors: [...new Set(events.flatMap((event) => (event.type === 'pipeline:error' ? event.error : [])))],
    uploads: events.flatMap((event) => (event.type === 'pipeline:upload-progress' ? event.completed : [])),
    summary: events.find((event) => event.type === 'pipeline:completed')?.summary,
  };
}

/** The id under which each file is stored as submitted. */
export function stored(names: string[]): (string | undefined)[] {
  const statuses = gettyStoreRead.getStatusForFiles(names.map((name) => at(name)));
  return names.map((name) => statuses.get(at(name))?.fileId ?? statuses.get(at(name))?.status);
}

export const inReview = (name: string) => portal.contributions('review').find((file) => file.name === name);
export const idsAtPortal = (names: string[]) => names.map((name) => `${inReview(name)?.masterId}`);

/** Oldest first: type, submitted, and the names of the failed files. */
export function history() {
  const rows = getHistoryByAgency('getty').sort((one, other) => one.id - other.id);
  return rows.map(({ batch_type, submitted, failed_files }) => [
    batch_type,
    submitted,
    failed_files && (JSON.parse(failed_files) as string[]).map((path) => basename(path)),
  ]);
}

export const stop = () => stopPipelineDirect('getty');
export const wasSubmitted = () => portal.state.submissions.length > 0;

export function expectLanguageGivenBack(): void {
  expect([portal.state.preferences.locale, getSetting(GETTY_LANGUAGE_RESTORE_KEY)]).toEqual(['de-DE', null]);
}
