/* What a bulk update says about each file. A field without a value is undefined, and so is never sent. */
import { dirname } from 'node:path';
import type { BatchContentType } from '../../../core/files/batch-grouping';
import { sameNameKey } from '../../../core/same-name/same-name-guard';
import type { GettyMeta } from '../../../csv/getty/getty-core-metas';
import { formatDateApi, formatDateCapture } from '../../../csv/getty/getty-date';
import type { ContributionUpdate, GettyContribution } from '../../portal/api/contributions';
import type { Chunk, GettyChunkEntry } from '../run-state';
import { capGettyKeywords } from './keywords';

type Batch = Pick<Chunk, 'contentType' | 'entries'>;

/** `metas` stand in the order of the batch's entries. */
export function buildUpdate(
  rows: readonly GettyContribution[],
  metas: readonly GettyMeta[],
  batch: Batch,
  defaultCountry: string,
): ContributionUpdate[] {
  const isVideo = batch.contentType === 'video';
  const whole = metas.map((meta, at) => withFallbacks(meta, batch.entries[at]!, batch, defaultCountry));
  return rows.map((row) => {
    const named = byWholeName(whole, row);
    const meta = named ?? (isVideo ? undefined : byStem(whole, row));
    return {
      id: row.id,
      headline: named?.title || undefined,
      caption: named?.description || undefined,
      country_of_shoot: meta?.country || defaultCountry || undefined,
      ...(isVideo && { shot_speed: named?.shotSpeed || 'Real Time' }),
      ...dateField(batch.contentType, named?.dateRaw),
      keywords: meta?.keywords.length ? capGettyKeywords(meta.keywords.map((term) => ({ term }))) : undefined,
    };
  });
}

/** A clip takes the country of its folder before that of the settings, a photo the other way round. */
function withFallbacks(
  meta: GettyMeta,
  atStart: GettyChunkEntry,
  { contentType, entries }: Batch,
  defaultCountry: string,
): GettyMeta {
  const folderOf = ({ absPath }: GettyChunkEntry) => dirname(absPath).toLowerCase();
  const nearby =
    entries.find((entry) => entry.country && folderOf(entry) === folderOf(atStart))?.country ?? '';
  if (contentType === 'video') return { ...meta, country: meta.country || nearby };
  return {
    ...meta,
    keywords: meta.keywords.length > 0 ? meta.keywords : atStart.keywords,
    country: meta.country || defaultCountry || atStart.country || nearby,
  };
}

/** With the wrong one a card can never be submitted. */
function dateField(contentType: BatchContentType, dateRaw: string | undefined): Partial<ContributionUpdate> {
  if (contentType === 'video') return { recorded_date: formatDateApi(dateRaw) || undefined };
  if (contentType === 'illustration') return { created_date: formatDateApi(dateRaw) || undefined };
  return { camera_shot_date: formatDateCapture(dateRaw) || undefined };
}

function byWholeName(metas: readonly GettyMeta[], row: GettyContribution): GettyMeta | undefined {
  const key = sameNameKey(row.file_name ?? '');
  return metas.findLast(({ filename }) => sameNameKey(filename) === key);
}

/** Only when it can mean one file: IMG_1.jpg and IMG_1.png may share a batch. */
function byStem(metas: readonly GettyMeta[], row: GettyContribution): GettyMeta | undefined {
  const stem = stripExt(sameNameKey(row.file_name ?? ''));
  const matches = metas.filter(({ filename }) => stripExt(sameNameKey(filename)) === stem);
  return matches.length === 1 ? matches[0] : undefined;
}

function stripExt(name: string): string {
  const dot = name.lastIndexOf('.');
  return dot > 0 ? name.slice(0, dot) : name;
}
