/* What a bulk update says about each file. A field without a value is undefined, and so is never sent. */
import type { BatchContentType } from '../../../core/files/batch-grouping';
import { sameNameKey } from '../../../core/same-name/same-name-guard';
import type { ImageCoreMeta, VideoCoreMeta } from '../../../csv/getty/getty-core-metas';
import { formatDateApi, formatDateCapture } from '../../../csv/getty/getty-date';
import type { ContributionUpdate, GettyContribution } from '../../portal/api/contributions';
import { logAs } from '../../portal/log';
import type { GettyLocalMeta } from '../run-state';
import { capGettyKeywords } from './keywords';

const log = logAs('getty-meta');

export function buildVideoCoreUpdate(
  contributions: readonly GettyContribution[],
  records: readonly VideoCoreMeta[],
  defaultCountry: string,
): ContributionUpdate[] {
  return contributions.map((row) => {
    const record = byWholeName(records, row);
    return {
      ...coreFields(row, record, defaultCountry),
      shot_speed: record?.shotSpeed || 'Real Time',
      recorded_date: formatDateApi(record?.dateRaw) || undefined,
      keywords: asKeywords(record?.keywords),
    };
  });
}

/** With the wrong date field a card can never be submitted. */
export function buildImageCoreUpdate(
  contributions: readonly GettyContribution[],
  records: readonly ImageCoreMeta[],
  defaultCountry: string,
  contentType: BatchContentType,
): ContributionUpdate[] {
  return contributions.map((row) => {
    const record = byWholeName(records, row);
    const date =
      contentType === 'illustration'
        ? { created_date: formatDateApi(record?.dateRaw) || undefined }
        : { camera_shot_date: formatDateCapture(record?.dateRaw) || undefined };
    return { ...coreFields(row, record, defaultCountry), ...date };
  });
}

/** The keywords of images, and a country for those whose core entry has none. */
export function applyMetadata(
  contributions: readonly GettyContribution[],
  records: readonly GettyLocalMeta[],
  defaultCountry: string,
): ContributionUpdate[] {
  log(`Applying local metadata to ${contributions.length} contribution(s)...`);
  return contributions.map((row) => {
    const record = byWholeName(records, row) ?? byStem(records, row);
    log(record ? `  Matched: ${row.file_name} → ${record.filename}` : `  No match for: ${row.file_name}`);
    return {
      id: row.id,
      keywords: asKeywords(record?.keywords),
      country_of_shoot: record?.country || defaultCountry || undefined,
    };
  });
}

export function mergeImageEntries(
  core: readonly ContributionUpdate[],
  keywordEntries: readonly ContributionUpdate[],
): ContributionUpdate[] {
  return core.map((entry) => {
    const more = keywordEntries.find(({ id }) => id === entry.id);
    return {
      ...entry,
      keywords: more?.keywords,
      country_of_shoot: entry.country_of_shoot ?? more?.country_of_shoot,
    };
  });
}

function coreFields(row: GettyContribution, record: ImageCoreMeta | undefined, defaultCountry: string) {
  return {
    id: row.id,
    headline: record?.title || undefined,
    caption: record?.description || undefined,
    country_of_shoot: record?.country || defaultCountry || undefined,
  };
}

function asKeywords(terms: readonly string[] | undefined) {
  return terms?.length ? capGettyKeywords(terms.map((term) => ({ term }))) : undefined;
}

function byWholeName<Named extends { filename: string }>(records: readonly Named[], row: GettyContribution) {
  const key = sameNameKey(row.file_name ?? '');
  return records.findLast(({ filename }) => sameNameKey(filename) === key);
}

/** Only when it can mean one file: IMG_1.jpg and IMG_1.png may share a batch. */
function byStem(records: readonly GettyLocalMeta[], row: GettyContribution): GettyLocalMeta | undefined {
  const stem = stripExt(sameNameKey(row.file_name ?? ''));
  const matches = records.filter(({ filename }) => stripExt(sameNameKey(filename)) === stem);
  return matches.length === 1 ? matches[0] : undefined;
}

function stripExt(name: string): string {
  const dot = name.lastIndexOf('.');
  return dot > 0 ? name.slice(0, dot) : name;
}
