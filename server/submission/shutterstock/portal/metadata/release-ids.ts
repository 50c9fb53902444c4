/* Releases are only ever added: one that somebody attached by hand survives every write. */
import type { CsvRow, PortalMediaRecord } from '../media';

/** Null for a shape that cannot be read, which is not the same as none. The portal gives ids back as numbers. */
export function readReleaseIds(raw: unknown): string[] | null {
  if (raw === undefined || raw === null) return [];
  const isList = Array.isArray(raw) && raw.every((id) => typeof id === 'string' || typeof id === 'number');
  return isList ? raw.map(String) : null;
}

export function releasesToAttach(record: PortalMediaRecord, row: CsvRow | undefined): string[] {
  return missingReleaseIds(readReleaseIds(record.releases), row?.releaseIds ?? []);
}

/** Nothing is attached over a value that could not be read. */
function missingReleaseIds(held: readonly string[] | null, wanted: readonly string[]): string[] {
  return held === null ? [] : [...new Set(wanted)].filter((id) => !held.includes(id));
}

export function unionReleaseIds(held: readonly string[], wanted: readonly string[]): string[] {
  return [...held, ...missingReleaseIds(held, wanted)];
}

/** A value that could not be read confirms nothing. */
export function confirmAttached(
  readIds: readonly string[] | null,
  writtenIds: readonly string[],
): { confirmed: boolean; missing: string[] } {
  const missing = missingReleaseIds(readIds ?? [], writtenIds);
  return { confirmed: missing.length === 0, missing };
}

export function formatReleaseIds(ids: readonly string[]): string {
  return `model release${ids.length === 1 ? '' : 's'} ${ids.join(', ')}`;
}
