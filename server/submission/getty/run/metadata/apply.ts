/*
 * Puts a chunk's metadata on its batch: by one bulk update, and once more by a CSV template when the cards are
 * not submittable afterwards. The cards decide that, never the answer to the write.
 */
import { normalizePath } from '../../../../../common/paths';
import { errorText } from '../../../../lib/error-text';
import { sleep } from '../../../../lib/waits';
import { placeNow } from '../../../../services/storage/moved-files';
import { getSetting } from '../../../../services/storage/settings';
import { emitBrowser } from '../../../core/run-voice';
import {
  type ImageCoreMeta,
  loadImageCoreMetas,
  loadVideoCoreMetas,
  preResolveShootDates,
  type ShootDateMap,
} from '../../../csv/getty/getty-core-metas';
import {
  generateGettyCreativeImageCsv,
  generateGettyEditorialImageCsv,
  generateGettyIllustrationCsv,
  generateGettyVideoCsv,
} from '../../../csv/getty/getty-csv';
import {
  bulkUpdate,
  type ContributionUpdate,
  fetchContributions,
  type GettyContribution,
} from '../../portal/api/contributions';
import { uploadAndApplyGettyCsv } from '../../portal/api/csv-template';
import { ownAmong, scrapeContributionNames } from '../../portal/page/tiles';
import { buildFolderCountryFallback } from '../file-selection';
import { type Chunk, logRun, pathsOf } from '../run-state';
import { applyMetadata, buildImageCoreUpdate, buildVideoCoreUpdate, mergeImageEntries } from './entries';
import { enrichWithSuggestions } from './keywords';
import { fetchNamedContributions, partitionByName, unnamedReport } from './names';
import { waitMetadataReady } from './readiness';
import { attachChunkReleases, type HeldBack } from './releases';

const FALLBACK_WORDS = {
  video: { applying: 'keywords', failed: 'Keyword CSV fallback failed' },
  image: { applying: 'metadata', failed: 'Metadata CSV fallback failed' },
};

const LIST_LOOK_MS = 3000;
const LIST_WAIT_MS = 120_000;

/** Gives the files that must not be submitted for want of their release. */
export async function applyChunkMetadata(chunk: Chunk): Promise<HeldBack> {
  const isVideo = chunk.contentType === 'video';
  const defaultCountry = getSetting('defaultCountry') || getSetting('getty_default_country') || '';
  say(chunk, 'Fetching contributions');
  const rows = ownAmong(chunk, await (isVideo ? listedRowsOf : namedRowsOf)(chunk), 'file_name');
  // Also without rows: a file that the portal lists later could become ready by the metadata inside it.
  const heldBack = await attachChunkReleases(chunk, rows);
  chunk.signal.throwIfAborted();
  if (rows.length === 0) logRun(`0 contributions with a name${chunk.label} — nothing to apply`);
  else await (isVideo ? applyVideoMetadata : applyImageMetadata)(chunk, rows, defaultCountry);
  return heldBack;
}

/** The portal's list can be later than its page, and the next answer shorter again. */
async function listedRowsOf(
  chunk: Chunk,
  deadline = Date.now() + LIST_WAIT_MS,
): Promise<GettyContribution[]> {
  const { page, batchId, signal, label } = chunk;
  for (;;) {
    const rows = await fetchContributions(page, batchId, signal);
    const shown = await scrapeContributionNames(chunk);
    if (rows.length >= shown.size || Date.now() >= deadline) return rows;
    logRun(`Getty lists ${rows.length} of the ${shown.size} files on its page${label} — reading it again`);
    if ((await sleep(LIST_LOOK_MS, signal)) === 'stopped') return rows;
  }
}

async function namedRowsOf(chunk: Chunk): Promise<GettyContribution[]> {
  const { signal, emit, label } = chunk;
  // One wait for all the reads in which the names may come.
  const deadline = Date.now() + LIST_WAIT_MS;
  const rows = await fetchNamedContributions(() => listedRowsOf(chunk, deadline), {
    scrapeNames: () => scrapeContributionNames(chunk),
    signal,
  });
  const { named, unnamed } = partitionByName(rows);
  if (unnamed.length > 0) emitBrowser(emit, unnamedReport(unnamed) + label, 'metadata');
  return named;
}

async function applyVideoMetadata(chunk: Chunk, rows: readonly GettyContribution[], defaultCountry: string) {
  const { page, batchId, folder } = chunk;
  const paths = pathsOf(chunk.entries);
  const countryAt = buildFolderCountryFallback(chunk.entries, defaultCountry);
  const records = (await readRecords(chunk, loadVideoCoreMetas)).map((record, place) => ({
    ...record,
    country: record.country ?? countryAt(paths[place]!),
  }));
  const dates = new Map(records.map(({ filename, dateRaw }) => [normalizePath(filename), dateRaw]));
  await write(chunk, 'video', buildVideoCoreUpdate(rows, records, defaultCountry), () =>
    generateGettyVideoCsv(paths, folder, dates, 'getty'),
  );

  if (!wantsSuggestions() || chunk.signal.aborted) return;
  say(chunk, 'Enriching keywords with suggestions');
  try {
    // Read anew: with their titles the files get better suggestions.
    const titled = ownAmong(chunk, await fetchContributions(page, batchId, chunk.signal), 'file_name');
    const entries = buildVideoCoreUpdate(titled, records, defaultCountry);
    await bulkUpdate(page, batchId, await enrichWithSuggestions(page, titled, entries));
  } catch (error) {
    logRun(`video keyword enrich threw${chunk.label}: ${errorText(error)}`);
  }
}

async function applyImageMetadata(chunk: Chunk, rows: readonly GettyContribution[], defaultCountry: string) {
  const { entries, contentType } = chunk;
  const countryAt = buildFolderCountryFallback(entries, defaultCountry);
  const records = await readRecords(chunk, loadImageCoreMetas);
  const localMeta = entries.map(({ absPath, meta }, at) => ({
    ...meta,
    // The upload may have taken long, in which the user went on.
    keywords: records[at]?.keywords ?? meta.keywords,
    country: meta.country || countryAt(absPath),
  }));
  let keywordEntries = applyMetadata(rows, localMeta, defaultCountry);
  if (wantsSuggestions()) {
    say(chunk, 'Enriching keywords with suggestions');
    keywordEntries = await enrichWithSuggestions(chunk.page, rows, keywordEntries);
  }
  const core = buildImageCoreUpdate(rows, records, defaultCountry, contentType);
  await write(chunk, 'image', mergeImageEntries(core, keywordEntries), () =>
    imageCsv(chunk, records, defaultCountry),
  );
}

/** From where the files are now, under the names that Getty got: they may have been renamed since their upload. */
async function readRecords<Meta extends ImageCoreMeta>(
  chunk: Chunk,
  load: (paths: readonly string[], folder: string, dates: ShootDateMap) => Meta[],
): Promise<Meta[]> {
  const { folder, entries } = chunk;
  const placesNow = () => entries.map(({ absPath }) => placeNow('getty', absPath));
  const places = placesNow();
  const dates = await preResolveShootDates(places, folder);
  if (placesNow().some((place, at) => place !== places[at])) return readRecords(chunk, load);
  return load(places, folder, dates).map((record, at) => ({ ...record, filename: entries[at]!.file }));
}

async function write(
  chunk: Chunk,
  kind: 'video' | 'image',
  entries: readonly ContributionUpdate[],
  buildCsv: () => string,
): Promise<void> {
  const { page, batchId, label, signal } = chunk;
  say(chunk, 'Applying metadata via API');
  await bulkUpdate(page, batchId, entries).catch((error: unknown) => {
    logRun(`${kind} core bulk_update threw${label}: ${errorText(error)}`);
  });
  if ((await waitMetadataReady(chunk)) || signal.aborted) return;

  say(chunk, `Some cards not submittable — applying ${FALLBACK_WORDS[kind].applying} via CSV`);
  try {
    await uploadAndApplyGettyCsv(page, batchId, buildCsv(), `${kind}_metadata_${batchId}.csv`, signal);
    logRun(`${kind} CSV fallback applied${label}`);
  } catch (error) {
    signal.throwIfAborted();
    logRun(`${kind} CSV fallback failed${label}: ${errorText(error)}`);
    emitBrowser(chunk.emit, FALLBACK_WORDS[kind].failed + label, 'metadata');
  }
  await waitMetadataReady(chunk);
}

function imageCsv({ contentType }: Chunk, records: readonly ImageCoreMeta[], defaultCountry: string): string {
  const rows = records.map(({ filename, title = '', description = '', keywords = [], country, dateRaw }) => ({
    filename,
    title,
    description,
    keywords,
    country: country ?? defaultCountry,
    dateCreated: dateRaw,
  }));
  if (contentType === 'editorial') return generateGettyEditorialImageCsv(rows);
  return contentType === 'illustration'
    ? generateGettyIllustrationCsv(rows)
    : generateGettyCreativeImageCsv(rows);
}

function wantsSuggestions(): boolean {
  return getSetting('gettyKeywordSuggestions') === 'true';
}

function say({ emit, label }: Chunk, doing: string): void {
  emitBrowser(emit, `${doing}${label}…`, 'metadata');
}
