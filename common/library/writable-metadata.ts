import type { ImageMetadata } from './records';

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
  };
}
