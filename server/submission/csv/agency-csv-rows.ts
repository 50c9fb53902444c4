import { basename } from 'node:path';
import type { CsvSuffix } from '../../../common/agencies/csv-export';
import { parseKeywords } from '../../services/metadata/metadata-row';
import { isVideoFile } from '../../services/sources/scanner';
import type { MetadataCsvRow } from './agency-csv-metadata';
import * as csv from './csv-generator';
import type { GettyImageCsvRow } from './getty/getty-csv';
import { pond5RowFromMetadata } from './pond5-rows';

/** Which agency gets which file, and with what. Touches neither files nor the database. */

/** Each list keeps the order of the selection. */
export interface AgencyRowSets {
  adobe: csv.AdobeCsvRow[];
  shutter: csv.ShutterstockCsvRow[];
  /** Getty's stills have no dates yet: those stand in the files. */
  gettyCreative: GettyImageCsvRow[];
  gettyEditorial: GettyImageCsvRow[];
  pond5: csv.Pond5CsvRow[];
  dreamstimeVideo: csv.DreamstimeCsvRow[];
  dreamstimeImage: csv.DreamstimeCsvRow[];
  /** The names of the files that go under Dreamstime's default category. */
  dreamstimeNoCategory: string[];
  storyblocks: csv.StoryblocksCsvRow[];
  deposit: csv.DepositphotosCsvRow[];
  /** The names of the files that Depositphotos does not accept. */
  depositAiGenerated: string[];
  rf123: csv.Rf123CsvRow[];
  vecteezy: csv.VecteezyCsvRow[];
  yayimages: csv.YayImagesCsvRow[];
}

/** The texts of the files to write. A suffix is absent when its agency takes none of the selection. */
export type CsvBodies = Map<CsvSuffix, string>;

export function noAgencyRows(): AgencyRowSets {
  return {
    adobe: [],
    shutter: [],
    gettyCreative: [],
    gettyEditorial: [],
    pond5: [],
    dreamstimeVideo: [],
    dreamstimeImage: [],
    dreamstimeNoCategory: [],
    storyblocks: [],
    deposit: [],
    depositAiGenerated: [],
    rf123: [],
    vecteezy: [],
    yayimages: [],
  };
}

/**
 * `stored` is what `readCsvMetadata` answered for the same paths. A file without a row gets empty cells. The rows of a
 * long selection can be added to the same `sets` in portions.
 */
export function collectAgencyRows(
  paths: readonly string[],
  stored: ReadonlyMap<string, MetadataCsvRow>,
  pond5DefaultCountry: string,
  sets = noAgencyRows(),
): AgencyRowSets {
  for (const path of paths) {
    const [filename, row] = [basename(path), stored.get(path)];
    addFile(sets, filename, row);
    sets.pond5.push(pond5RowFromMetadata(filename, row, pond5DefaultCountry));
  }
  return sets;
}

/** All but Getty's. An agency that takes every kind of media gets its file even when only the header is left. */
export function renderAgencyBodies(sets: AgencyRowSets): CsvBodies {
  return new Map(agencyBodies(sets));
}

/** The same one by one, for whoever gives others their turn in between. */
export function* agencyBodies(sets: AgencyRowSets): Generator<[CsvSuffix, string]> {
  yield ['adobe', csv.generateAdobeCsv(sets.adobe)];
  yield ['shutter', csv.generateShutterstockCsv(sets.shutter)];
  yield ['pond5', csv.generatePond5Csv(sets.pond5)];
  yield ['storyblocks', csv.generateStoryblocksCsv(sets.storyblocks)];
  yield ['deposit', csv.generateDepositphotosCsv(sets.deposit)];
  yield ['123rf', csv.generate123rfCsv(sets.rf123)];
  const { dreamstimeVideo, dreamstimeImage, vecteezy, yayimages } = sets;
  if (dreamstimeVideo.length > 0) {
    yield ['dreamstime_video', csv.generateDreamstimeVideoCsv(dreamstimeVideo)];
  }
  if (dreamstimeImage.length > 0) {
    yield ['dreamstime_image', csv.generateDreamstimeImageCsv(dreamstimeImage)];
  }
  if (vecteezy.length > 0) yield ['vecteezy', csv.generateVecteezyCsv(vecteezy)];
  if (yayimages.length > 0) yield ['yayimages', csv.generateYayImagesCsv(yayimages)];
}

export function renderIfAny<Row>(
  bodies: CsvBodies,
  suffix: CsvSuffix,
  rows: readonly Row[],
  generate: (rows: readonly Row[]) => string,
): void {
  if (rows.length > 0) bodies.set(suffix, generate(rows));
}

/** One sentence, or none. */
export function dreamstimeWarnings({
  dreamstimeNoCategory: { length },
}: Pick<AgencyRowSets, 'dreamstimeNoCategory'>): string[] {
  if (length === 0) return [];
  const files = length === 1 ? 'file' : 'files';
  return [
    `${length} ${files} had no category — Dreamstime requires one, so they were exported under a default.`,
  ];
}

/** One sentence, or none. */
export function depositphotosWarnings({
  depositAiGenerated: { length },
}: Pick<AgencyRowSets, 'depositAiGenerated'>): string[] {
  if (length === 0) return [];
  const filesWere = length === 1 ? 'file was' : 'files were';
  return [
    `${length} AI-generated ${filesWere} left out of the Depositphotos CSV because Depositphotos does not accept AI-generated content.`,
  ];
}

function addFile(sets: AgencyRowSets, filename: string, row: MetadataCsvRow | undefined): void {
  const title = row?.title ?? '';
  const description = row?.description ?? '';
  const keywords = parseKeywords(row?.keywords ?? null);
  const category = row?.category ?? '';
  const country = row?.country ?? '';
  const releaseName = row?.release_name ?? '';
  const editorial = row?.editorial === 1;
  const aiGenerated = row?.ai_generated === 1;
  const untitled = { filename, description, keywords };
  const titled = { ...untitled, title };

  sets.adobe.push({ filename, title: title || description, keywords, category });
  sets.shutter.push({
    ...untitled,
    categories: category ? [category] : [],
    editorial,
    mature: false,
    illustration: row?.illustration === 1,
  });
  sets.storyblocks.push({ ...titled, editorial, releaseName });
  sets.rf123.push({ ...untitled, country });
  if (csv.isVecteezyEligibleFile(filename)) sets.vecteezy.push({ ...titled, editorial });

  if (aiGenerated) sets.depositAiGenerated.push(filename);
  else sets.deposit.push({ ...untitled, editorial });

  // For Dreamstime, "AI generated" is a category.
  if (!category && !aiGenerated) sets.dreamstimeNoCategory.push(filename);
  const dreamstime = { ...titled, category, category2: row?.category2 ?? '', aiGenerated, editorial };

  if (isVideoFile(filename)) {
    sets.dreamstimeVideo.push(dreamstime);
    sets.yayimages.push({ ...titled, editorial, modelRelease: row?.model_release === 1, releaseName });
  } else {
    (editorial ? sets.gettyEditorial : sets.gettyCreative).push({ ...titled, country });
    sets.dreamstimeImage.push(dreamstime);
  }
}
