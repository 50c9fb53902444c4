import { statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { isAbsoluteEntry } from '../../../../common/jobs/submit-file-key';
import { withoutCameraDescription } from '../../../../common/library/own-texts';
import { type ResolvedShootDate, shootDateToRaw } from '../../../../common/library/shoot-date';
import { resolveShootDatesForFiles } from '../../../services/metadata/dates/shoot-date-resolution';
import { parseKeywords as parseKeywordList } from '../../../services/metadata/metadata-row';
import { prepared } from '../../../services/storage/database';
import { storedForm } from '../../../services/storage/stored-paths';

/** What Getty is told about a file, through its API and in a CSV alike. What is empty is absent. */
export interface ImageCoreMeta {
  filename: string;
  title?: string;
  description?: string;
  country?: string;
  /** The local shoot day as midnight UTC. */
  dateRaw?: string;
  keywords?: string[];
}

export interface VideoCoreMeta extends ImageCoreMeta {
  shotSpeed?: string;
}

/** By full path, as `gettyEntryPath` spells it. */
export type ShootDateMap = ReadonlyMap<string, ResolvedShootDate | null>;

/** The only way from an entry to its path: a key that misses the dates falls back to the file's time unnoticed. */
export function gettyEntryPath(folder: string, entry: string): string {
  return isAbsoluteEntry(entry) ? entry : join(folder, entry);
}

/** To be awaited before a loader, with the same entries and folder. */
export function preResolveShootDates(entries: readonly string[], folder: string): Promise<ShootDateMap> {
  return resolveShootDatesForFiles(entries.map((entry) => gettyEntryPath(folder, entry)));
}

export function loadVideoCoreMetas(
  entries: readonly string[],
  folder: string,
  dates: ShootDateMap,
): VideoCoreMeta[] {
  return entries.map((entry) => {
    const path = gettyEntryPath(folder, entry);
    const row = readGettyRow(path);
    return { ...coreMeta(path, row, dates), shotSpeed: row?.shot_speed || undefined };
  });
}

export function loadImageCoreMetas(
  entries: readonly string[],
  folder: string,
  dates: ShootDateMap,
): ImageCoreMeta[] {
  return entries.map((entry) => {
    const path = gettyEntryPath(folder, entry);
    return coreMeta(path, readGettyRow(path), dates);
  });
}

/** Nothing unless the stored text is a list with something in it. */
function parseKeywords(stored: string | null | undefined): string[] | undefined {
  const keywords = parseKeywordList(stored ?? null);
  return keywords.length > 0 ? keywords.map(String) : undefined;
}

type GettyRow = Record<'title' | 'description' | 'country' | 'shot_speed' | 'keywords', string | null>;

/** The index's own date is left out on purpose: it is no shoot date. */
export function readGettyRow(path: string): GettyRow | undefined {
  const row = prepared<GettyRow>(
    'SELECT title, description, country, shot_speed, keywords FROM image_metadata WHERE file_path = ?',
  ).get(storedForm(path));
  return row && withoutCameraDescription(row);
}

function coreMeta(path: string, row: GettyRow | undefined, dates: ShootDateMap): ImageCoreMeta {
  return {
    filename: basename(path),
    title: row?.title?.trim() || undefined,
    description: row?.description?.trim() || undefined,
    country: row?.country?.trim() || undefined,
    dateRaw: shootDateToRaw(dates.get(path) ?? modifiedDate(path)),
    keywords: parseKeywords(row?.keywords),
  };
}

function modifiedDate(path: string): ResolvedShootDate | null {
  try {
    return { date: statSync(path).mtime, origin: 'mtime' };
  } catch {
    // No date is better than an invented one.
    return null;
  }
}
