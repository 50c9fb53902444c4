import type { EffectiveMetadata } from '../../../../common/library';
import {
  EMPTY_MERGED_METADATA,
  type MergeableMetadata,
  type MergedMetadata,
  MIXED,
  sameItemsUnordered,
} from '../../../lib/files/merged-metadata';

type MergedField = keyof MergeableMetadata;

const FIELDS = Object.keys(EMPTY_MERGED_METADATA) as MergedField[];

/** Each field holds the value that every file has, or the mark that they differ. */
export function mergeFileMetadata(records: readonly EffectiveMetadata[]): MergedMetadata {
  const [first, ...others] = records;
  if (!first) return EMPTY_MERGED_METADATA;
  const merged = FIELDS.map((field) => {
    const value = mergeableValue(first, field);
    const isShared = others.every((other) => isSame(field, value, mergeableValue(other, field)));
    return [field, isShared ? value : MIXED];
  });
  return Object.fromEntries(merged);
}

function mergeableValue<Field extends MergedField>(
  record: EffectiveMetadata,
  field: Field,
): MergeableMetadata[Field] {
  return record[field] ?? EMPTY_MERGED_METADATA[field];
}

function isSame(field: MergedField, a: unknown, b: unknown): boolean {
  if (!Array.isArray(a) || !Array.isArray(b)) return a === b;
  // The first keywords weigh most in the agencies' search.
  if (field === 'keywords') return a.length === b.length && a.every((keyword, at) => keyword === b[at]);
  // The id identifies a release; its name is only a label.
  const keyOf = (item: string | { id: string }) => (typeof item === 'string' ? item : item.id);
  return sameItemsUnordered(a.map(keyOf), b.map(keyOf));
}
