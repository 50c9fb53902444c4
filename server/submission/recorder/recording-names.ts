/* A recording's path says all that the store must know of it: `agency/day/step.variant-HHmmss-hash.json`. */
import { clockTime, localDay } from '../../../common/local-time';

/** What the store reads of a recording. */
export interface RecordingHead {
  agency: string;
  step: string;
  variant: string | null;
  recordedAt: string;
  shape: { hash: string };
}

export const DAY_FOLDER = /^\d{4}-\d{2}-\d{2}$/;

const FILE_NAME = /^([a-z][a-z-]*)(?:\.([a-z\d-]+))?-(\d{6})-([\da-f]{8})\.json$/;
const HASH_DIGITS = 8;

export function recordingRelPath({ agency, step, variant, recordedAt, shape }: RecordingHead): string {
  const at = new Date(recordedAt);
  const time = clockTime(at).replaceAll(':', '');
  const name = `${variant ? `${step}.${variant}` : step}-${time}-${shape.hash.slice(0, HASH_DIGITS)}.json`;
  return `${agency}/${localDay(at)}/${name}`;
}

function parseRecordingFileName(name: string) {
  const [, step, variant = null, time, hash] = FILE_NAME.exec(name) ?? [];
  return step && time && hash ? { step, variant, time, hash } : null;
}

export function duplicateKey(agency: string, step: string, variant: string | null, hash: string): string {
  return [agency, step, variant ?? '', hash.slice(0, HASH_DIGITS)].join('|');
}

/** Nothing for a path that is no recording's. */
export function readRelPath(relPath: string): { key: string; day: string; sortKey: string } | undefined {
  const [agency = '', day = '', name = ''] = relPath.split('/');
  const parts = parseRecordingFileName(name);
  if (!parts) return undefined;
  return {
    key: duplicateKey(agency, parts.step, parts.variant, parts.hash),
    day,
    sortKey: `${day}T${parts.time}/${name}`,
  };
}
