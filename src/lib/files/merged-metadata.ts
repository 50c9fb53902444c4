import type { ImageMetadata } from '../../../common/library';

/** Stands in a merged field on which the files disagree. It equals no value that a field can have. */
export const MIXED = Symbol('mixed');

/** Size and date belong to each file alone. */
export type MergeableMetadata = Omit<ImageMetadata, 'width' | 'height' | 'dateCreated'>;

/** The metadata of several files as one record. */
export type MergedMetadata = {
  [Field in keyof MergeableMetadata]: MergeableMetadata[Field] | typeof MIXED;
};

export const EMPTY_MERGED_METADATA: Readonly<MergeableMetadata> = {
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

export function sameItemsUnordered(a: readonly string[], b: readonly string[]): boolean {
  const sorted = b.toSorted();
  return a.length === b.length && a.toSorted().every((item, at) => item === sorted[at]);
}
