/** The CSV files that can be exported for the agencies, and what the export is asked and answers. */

/** The files of each agency, in the order in which they are written. */
export const AGENCY_SUFFIXES = {
  adobe: ['adobe'],
  shutter: ['shutter'],
  getty: ['getty_video', 'getty_creative', 'getty_editorial'],
  pond5: ['pond5'],
  dreamstime: ['dreamstime_video', 'dreamstime_image'],
  storyblocks: ['storyblocks'],
  deposit: ['deposit'],
  '123rf': ['123rf'],
  vecteezy: ['vecteezy'],
  yayimages: ['yayimages'],
} as const;

export type CsvAgency = keyof typeof AGENCY_SUFFIXES;
export type CsvSuffix = (typeof AGENCY_SUFFIXES)[CsvAgency][number];

export const CSV_AGENCIES = Object.keys(AGENCY_SUFFIXES) as readonly CsvAgency[];

/** Their exported files begin with a byte-order mark. Other importers take it for a part of the first header. */
export const BOM_AGENCIES: ReadonlySet<CsvAgency> = new Set(['adobe', 'shutter']);

export interface OutsideFolder {
  /** As it was given. */
  path: string;
  reason: 'outside folder';
}

export interface AgencyCsvExportResult {
  /** The full paths of the CSV files. */
  written: string[];
  skipped: OutsideFolder[];
  /** Sentences to be shown as they stand. */
  warnings: string[];
}
