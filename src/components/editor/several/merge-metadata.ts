import type { EffectiveMetadata, ImageMetadata } from '../../../../common/library/records';

/** Stands in a merged field on which the files disagree. It equals no value that a field can have. */
export const MIXED = Symbol('mixed');

/** Size and date belong to each file alone. */
export type MergeableMetadata = Omit<ImageMetadata, 'width' | 'height' | 'dateCreated'>;

/** The metadata of several files as one record. */
export type MergedMetadata = {
  [Field in keyof MergeableMetadata]: MergeableMetadata[Field] | typeof MIXED;
};

export const EMPTY_METADATA: Readonly<MergeableMetadata> = {
  title: '',
  description: '',
  keywords: [],
  copyright: '',
  creator: '',
  category: '',
  category2: '',
  country: '',
  illustration: false,
  editorial: false,
  mature: false,
  aiGenerated: false,
  render3d: false,
  modelRelease: false,
  adobeReleaseTitles: [],
  releaseName: '',
  shutterReleases: [],
  gettyReleaseDocs: [],
};

type MergedField = keyof MergeableMetadata;

const FIELDS = Object.keys(EMPTY_METADATA) as MergedField[];

/** Each field holds the value that every file has, or the mark that they differ. */
export function mergeFileMetadata(records: readonly EffectiveMetadata[]): MergedMetadata {
  const [first, ...others] = records;
  if (!first) return EMPTY_METADATA;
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
  return record[field] ?? EMPTY_METADATA[field];
}

function isSame(field: MergedField, a: unknown, b: unknown): boolean {
  if (!Array.isArray(a) || !Array.isArray(b)) return a === b;
  // The first keywords weigh most in the agencies' search.
  if (field === 'keywords') return a.length === b.length && a.every((keyword, at) => keyword === b[at]);
  // The id identifies a release; its name is only a label.
  const keyOf = (item: string | { id: string }) => (typeof item === 'string' ? item : item.id);
  return sameItemsUnordered(a.map(keyOf), b.map(keyOf));
}

function sameItemsUnordered(a: readonly string[], b: readonly string[]): boolean {
  const sorted = b.toSorted();
  return a.length === b.length && a.toSorted().every((item, at) => item === sorted[at]);
}
