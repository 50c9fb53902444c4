import { basename } from 'node:path';
import { parseList } from '../../../../common/json';
import { twoDigits } from '../../../../common/local-time';
import { debugLog } from '../../../lib/logger/debug-log';
import { prepared } from '../../../services/storage/database';
import { type HeldPath, type Holder, placeNow } from '../../../services/storage/moved-files';
import { getSetting } from '../../../services/storage/settings';
import { storedForm } from '../../../services/storage/stored-paths';
import { buildCsvLine, keywordCell } from '../csv-primitives';
import { type GettyMeta, readGettyRow } from './getty-core-metas';
import { formatDateCapture } from './getty-date';

/*
 * Getty's four templates. None may begin with a byte-order mark: the portal then finds no file name column.
 * Unlike the other agencies' files they end without a line feed.
 */

interface GettyClip extends Pick<GettyMeta, 'dateRaw'> {
  path: HeldPath;
}

const CSV_HEADER = 'file name,description,title,country,poster timecode,keywords,shot speed,date created';
const CREATIVE_IMAGE_HEADER = 'file name,created date,description,country,brief code,title,keywords';
const EDITORIAL_IMAGE_HEADER = 'file name,created date,description,country,title,personalities,keywords';
const ILLUSTRATION_IMAGE_HEADER = 'file name,title,description,country,color,brief code,keywords';

const FRAMES_PER_SECOND = 30;

/** The texts and lengths of the clips come from the index. */
export function generateGettyVideoCsv(clips: readonly GettyClip[], holder?: Holder): string {
  debugLog('getty-csv', `Generating the CSV of ${clips.length} video(s)`);
  const defaultCountry = getSetting('defaultCountry') ?? '';
  const csv = template(
    CSV_HEADER,
    clips.map((clip) => videoCells(clip, defaultCountry, holder)),
  );
  debugLog('getty-csv', `${clips.length} data row(s), ${csv.length} characters:\n${csv}`);
  return csv;
}

export function generateGettyCreativeImageCsv(rows: readonly GettyMeta[]): string {
  return template(
    CREATIVE_IMAGE_HEADER,
    rows.map((row) => [...datedCells(row), '', row.title, keywordsOf(row)]),
  );
}

export function generateGettyEditorialImageCsv(rows: readonly GettyMeta[]): string {
  return template(
    EDITORIAL_IMAGE_HEADER,
    rows.map((row) => [...datedCells(row), row.title, '', keywordsOf(row)]),
  );
}

/** This template has no date: that of an illustration can only be set through the API. */
export function generateGettyIllustrationCsv(rows: readonly GettyMeta[]): string {
  return template(
    ILLUSTRATION_IMAGE_HEADER,
    rows.map((row) => [row.filename, row.title, row.description, row.country, '', '', keywordsOf(row)]),
  );
}

/** HH:MM:SS:FF */
export function secondsToTimecode(seconds: number): string {
  const frames = Math.round(seconds * FRAMES_PER_SECOND);
  const whole = Math.floor(frames / FRAMES_PER_SECOND);
  const parts = [
    Math.floor(whole / 3600),
    Math.floor(whole / 60) % 60,
    whole % 60,
    frames % FRAMES_PER_SECOND,
  ];
  return parts.map(twoDigits).join(':');
}

function template(header: string, rows: readonly string[][]): string {
  return [header, ...rows.map(buildCsvLine)].join('\n');
}

function datedCells(row: GettyMeta): string[] {
  return [row.filename, formatDateCapture(row.dateRaw), row.description, row.country];
}

/** The portal splits this cell at commas; joined with ";" it would be one keyword. */
function keywordsOf({ keywords }: Pick<GettyMeta, 'keywords'>): string {
  return keywordCell(keywords, ', ');
}

function videoCells({ path, dateRaw }: GettyClip, defaultCountry: string, holder?: Holder): string[] {
  const name = basename(path);
  const place = placeNow(holder, path);
  const row = readGettyRow(place);
  const thumbnail = prepared<{ duration_secs: number | null }>(
    'SELECT duration_secs FROM thumbnails WHERE source_path = ?',
  ).get(storedForm(place));
  const title = row?.title?.trim() ?? '';
  const keywords = parseList(row?.keywords);
  const shotSpeed = row?.shot_speed || 'Real Time';
  const duration = thumbnail?.duration_secs ?? 0;
  const poster = secondsToTimecode(duration / 2);
  debugLog(
    'getty-csv',
    `${name}: metadata=${Boolean(row)} thumbnail=${Boolean(thumbnail)} title="${title.slice(0, 40)}" ` +
      `speed=${shotSpeed} duration=${duration.toFixed(1)}s poster=${poster}`,
  );
  return [
    name,
    row?.description?.trim() ?? '',
    title,
    row?.country?.trim() || defaultCountry,
    poster,
    keywords ? keywordsOf({ keywords: keywords.map(String) }) : (row?.keywords ?? ''),
    shotSpeed,
    formatDateCapture(dateRaw),
  ];
}
