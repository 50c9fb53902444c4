import type { ImageMetadata } from './records';

/** Whether a file shows people who signed releases, and which ones cover them at each agency. */
export type ReleaseChoices = Pick<
  ImageMetadata,
  'modelRelease' | 'adobeReleaseTitles' | 'shutterReleases' | 'gettyReleaseDocs'
>;

/**
 * What a person edits of one file. Of it, the texts and keywords go into the file itself; agencies learn the rest
 * from CSV files and portals.
 */
export type WritableMetadata = Pick<
  ImageMetadata,
  | 'title'
  | 'description'
  | 'keywords'
  | 'category'
  | 'category2'
  | 'country'
  | 'illustration'
  | 'editorial'
  | 'mature'
  | 'aiGenerated'
  | 'render3d'
  | keyof ReleaseChoices
> & { copyright: string; creator: string };

export function toWritableMetadata(stored: Pick<ImageMetadata, keyof WritableMetadata>): WritableMetadata {
  const { title, description, keywords, category, category2, country } = stored;
  const { illustration, editorial, mature, aiGenerated, render3d } = stored;
  return {
    title,
    description,
    keywords,
    copyright: stored.copyright ?? '',
    creator: stored.creator ?? '',
    category,
    category2,
    country,
    illustration,
    editorial,
    mature,
    aiGenerated,
    render3d,
    modelRelease: stored.modelRelease,
    adobeReleaseTitles: stored.adobeReleaseTitles,
    shutterReleases: stored.shutterReleases,
    gettyReleaseDocs: stored.gettyReleaseDocs,
  };
}

/** A save that leaves the releases out keeps the stored ones. */
export function withoutReleases(fields: WritableMetadata): Omit<WritableMetadata, keyof ReleaseChoices> {
  const { modelRelease, adobeReleaseTitles, shutterReleases, gettyReleaseDocs, ...others } = fields;
  return others;
}
