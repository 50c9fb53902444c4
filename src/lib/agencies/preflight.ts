import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { AudioPreflight, DurationPreflight, MissingPreflight } from '../../../common/agencies/preflight';
import { callServer } from '../client/api';

type Paths = readonly string[];

export function videoDurationPreflight(agency: TrackedAgency, files: Paths): Promise<DurationPreflight> {
  const empty = { tooShort: [], tooLong: [], unknown: [], seconds: {} };
  return ask(
    '/api/submission/video-duration-preflight',
    'Video duration preflight',
    { agency, files },
    empty,
  );
}

export function audioPreflight(files: Paths): Promise<AudioPreflight> {
  return ask('/api/submission/audio-preflight', 'Audio preflight', { files }, { noisy: [] });
}

/** Of the files, those `toDescribe` go to the AI first. */
export function shutterstockPreflight(files: Paths, toDescribe: Paths = []): Promise<MissingPreflight> {
  return ask('/api/shutterstock/preflight', 'Preflight check', { files, toDescribe }, { missing: [] });
}

export function gettyPreflight(files: Paths): Promise<MissingPreflight> {
  return ask('/api/getty/preflight', 'Getty preflight check', { files }, { missing: [] });
}

async function ask<Lists extends object>(
  path: string,
  name: string,
  request: { files: Paths; toDescribe?: Paths; agency?: TrackedAgency },
  empty: Lists,
): Promise<Lists> {
  if (request.files.length === 0) return empty;
  const { ok, status, body } = await callServer<Lists>(path, { method: 'POST', body: request });
  if (!ok || !body) throw new Error(`${name} failed: HTTP ${status}`);
  return { ...empty, ...body };
}
