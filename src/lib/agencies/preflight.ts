import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { AudioPreflight, DurationPreflight, MissingPreflight } from '../../../common/agencies/preflight';
import type { ChosenFiles } from '../../../common/library/file-numbers';
import { callServer } from '../client/api';

interface Request extends ChosenFiles {
  /** Paths. Of those that have left, nothing is told. */
  files: readonly string[];
}

export function videoDurationPreflight(agency: TrackedAgency, request: Request): Promise<DurationPreflight> {
  const empty = { tooShort: [], tooLong: [], unknown: [], seconds: {} };
  return ask(
    '/api/submission/video-duration-preflight',
    'Video duration preflight',
    { ...request, agency },
    empty,
  );
}

export function audioPreflight(request: Request): Promise<AudioPreflight> {
  return ask('/api/submission/audio-preflight', 'Audio preflight', request, { noisy: [] });
}

/** Of the files, those `toDescribe` go to the AI first. */
export function shutterstockPreflight(
  request: Request,
  toDescribe: Request['files'] = [],
): Promise<MissingPreflight> {
  return ask('/api/shutterstock/preflight', 'Preflight check', { ...request, toDescribe }, { missing: [] });
}

export function gettyPreflight(request: Request): Promise<MissingPreflight> {
  return ask('/api/getty/preflight', 'Getty preflight check', request, { missing: [] });
}

async function ask<Lists extends object>(
  path: string,
  name: string,
  request: Request & { toDescribe?: Request['files']; agency?: TrackedAgency },
  empty: Lists,
): Promise<Lists> {
  if (request.files.length === 0) return empty;
  const { ok, status, body } = await callServer<Lists>(path, { method: 'POST', body: request });
  if (!ok || !body) throw new Error(`${name} failed: HTTP ${status}`);
  return { ...empty, ...body };
}
