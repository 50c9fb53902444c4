import type { Exclusion } from '../batch-result';
import type { CsvRowMap, PortalMediaRecord } from '../media';
import { type Correction, hasTaken } from './corrections';
import { confirmAttached, formatReleaseIds, readReleaseIds } from './release-ids';
import { classifyTargets, type MatchScope, recordMatcher } from './verdict';
import type { RepairUpdate } from './write';

interface ConfirmInput extends MatchScope {
  /** By file name, the writes that the portal said it took. */
  written: ReadonlyMap<string, RepairUpdate>;
  /** The records, read again. */
  after: readonly PortalMediaRecord[];
  csvRows: CsvRowMap;
  isVideo: boolean;
  /** By file name. */
  corrections: ReadonlyMap<string, Correction>;
}

/** A file that the list lags behind with passes, unless it was to get a release: that must be seen. */
export function confirmRepairs(input: ConfirmInput) {
  const { written, after, csvRows, isVideo, corrections, ...scope } = input;
  const confirmed: string[] = [];
  const excluded: Exclusion[] = [];
  const sameName: string[] = [];
  const match = recordMatcher(after, scope);
  const targets = [...written.keys()];
  for (const { name, ok } of classifyTargets({
    targets,
    records: after,
    csvRows,
    checkReleases: false,
    ...scope,
  })) {
    const record = match(name);
    if (record === 'same-name') {
      sameName.push(name);
      continue;
    }
    const held = record ? readReleaseIds(record.releases) : null;
    const releases = confirmAttached(held, written.get(name)?.attachReleaseIds ?? []);
    const correction = corrections.get(name);
    const isCorrected = !record || !correction || hasTaken(record, correction, isVideo);
    if (ok && isCorrected && releases.confirmed) confirmed.push(name);
    else excluded.push({ name, reason: reasonFor('the metadata repair did not stick', releases.missing) });
  }
  return { confirmed, excluded, sameName };
}

export function reasonFor(cause: string, failedIds: readonly string[]): string {
  return failedIds.length === 0 ? cause : `could not attach ${formatReleaseIds(failedIds)}: ${cause}`;
}
