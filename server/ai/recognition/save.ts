/* A recognition goes into the index at once, and into the file in the background. */
import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import type { AiRecognitionResult } from '../../../common/ai/recognition';
import { isMetadataReady } from '../../../common/library/metadata-text';
import { hasForeignTexts, hasTexts, ownTexts } from '../../../common/library/own-texts';
import type { ImageMetadata } from '../../../common/library/records';
import { debugLog } from '../../lib/logger/debug-log';
import { createFlights } from '../../lib/turns/one-flight';
import { within, withinAfterStop } from '../../lib/waits';
import { followAtOnce } from '../../services/library/watch/file-changes';
import { readMetadataGroup, readMetadataToEdit } from '../../services/metadata/embedded/embedded-import';
import { saveForFiles } from '../../services/metadata/embedded/file-updates';
import { resolveImageFlags } from '../../services/metadata/folder-flags';
import { getEditableMetadata } from '../../services/metadata/metadata-index';
import { resolveReadyMinKeywords } from '../../services/metadata/readiness';
import { isHeld } from '../../services/sources/index-gate';
import { failIfLeft, followingMoves, type Holder } from '../../services/storage/moved-files';
import { abortError } from '../core/errors';
import { checkStop } from './inquiry';
import { type RecognitionOptions, recognizeImage, type TextField } from './pipeline';
import { fillUpKeywords } from './text/keywords';
import { readTunables } from './tunables';

interface SaveOptions extends Omit<RecognitionOptions, 'includeCategory'> {
  /** Leaves what somebody has written, and adds to keywords that are too few. */
  onlyMissing?: boolean;
}

/** Fewer are a remark ("None, as explained above") rather than a list. */
const FEW_KEYWORDS = 5;

const NO_TEXTS: Texts = { title: '', description: '', keywords: [] };

const flights = createFlights<AiRecognitionResult>();

/** For texts that the model has given. Their drive may not answer for hours. */
const LAST_TEXTS_MS = 3000;

/**
 * The door for all callers. Whoever asks for a file that is in work shares that run, with its options and its stop. One
 * that is given up after a stop goes on by itself when its drive answers, and is shared until then.
 */
export async function recognizeAndSaveOnce(
  filePath: string,
  { keywordsOverride, ...options }: SaveOptions = {},
): Promise<AiRecognitionResult> {
  const run = flights.join(filePath.toLowerCase(), () =>
    recognizeAndSave(filePath, keywordsOverride, options),
  );
  const saved = await withinAfterStop(LAST_TEXTS_MS, run, options.signal);
  if (saved.outcome !== 'done') throw abortError();
  return saved.value;
}

/** Gives what the model found, which is not quite what is stored: the user's own categories win. */
async function recognizeAndSave(
  filePath: string,
  keywordsOverride?: string,
  { signal, endpointOverride, nextFile, ...wanted }: Omit<SaveOptions, 'keywordsOverride'> = {},
): Promise<AiRecognitionResult> {
  const name = basename(filePath);
  const override =
    keywordsOverride === undefined ? '' : ` (keywordsOverride: ${keywordsOverride.length} chars)`;
  log(`START ${name}${override}`);
  checkStop(signal);
  const holder = Symbol(name);
  return followingMoves(holder, async () => {
    const shown = getEditableMetadata(filePath);
    // Whoever wants other texts means those that are shown, and not what another program has written since.
    const onlyMissing = wanted.onlyMissing || !shown || !hasTexts(shown);
    const read = await within(Infinity, readKnown(filePath), signal);
    if (read.outcome !== 'done') throw abortError();
    failIfLeft(holder, filePath);
    const before = read.value;
    // To a list that is as long as the model may make it, nothing could be added.
    const enough = Math.min(resolveReadyMinKeywords(), readTunables().maxKeywords);
    if (onlyMissing && isMetadataReady(ownTexts(before), enough)) {
      log(`${name} — nothing is missing`);
      const { title, description, keywords } = before;
      return { title, description, keywords };
    }
    const { editorial, aiGenerated, illustration } = resolveImageFlags(filePath);
    log(`${name} — flags: editorial=${editorial}, ai=${aiGenerated}, illustration=${illustration}`);
    const includeCategory = !hasCategory(before);
    if (!includeCategory) log(`${name} — user category exists (${before.category}), skipping AI category`);

    const options = { includeCategory, keywordsOverride, signal, endpointOverride, nextFile };
    const { reply, ...result } = await recognizeImage(filePath, options);
    const kept = await store(holder, filePath, result, reply, onlyMissing, signal);
    log(`DONE ${name} — saved to cache + EXIF write started`);
    return { ...result, ...kept };
  });
}

/** Another program may have moved the photo here a moment ago, or exported it anew. Its texts would come too late. */
async function readKnown(filePath: string): Promise<ImageMetadata> {
  await followAtOnce([filePath]);
  return readMetadataToEdit(filePath);
}

type Texts = Pick<ImageMetadata, TextField>;

/**
 * Reads the record anew: the model has taken its time, in which a release or a category may have been added. Gives
 * the texts that the file has kept.
 */
async function store(
  holder: Holder,
  filePath: string,
  result: AiRecognitionResult,
  reply: Texts,
  onlyMissing?: boolean,
  signal?: AbortSignal,
): Promise<Partial<Texts>> {
  // While the model was at work, too, another program may have given the photo another name.
  await followAtOnce([filePath]);
  // This read makes the row at once. Only texts that differ from the row are written into the file.
  await readMetadataGroup([filePath]);
  const mtime = (await stat(filePath)).mtimeMs;
  // From here on nothing is awaited, so that no other save can come between reading the row and writing it.
  if (isHeld(filePath)) throw new Error(`${basename(filePath)} is being moved`);
  failIfLeft(holder, filePath);
  const current = getEditableMetadata(filePath);
  if (!current) throw new Error(`${basename(filePath)} cannot be read, so nothing was changed`);
  // Since the stop, somebody may have written what the model was to write.
  const isLate = signal?.aborted;
  if (isLate && hasForeignTexts(current)) throw abortError();
  const { editorial, aiGenerated, illustration } = resolveImageFlags(filePath);
  const kept = keptTexts(current, result, reply, onlyMissing || isLate ? ownTexts(current) : NO_TEXTS);
  const metadata = { ...withResult(current, result), ...kept, editorial, aiGenerated, illustration };
  saveForFiles([{ filePath, mtime, metadata }]);
  return kept;
}

/**
 * The user's `own` texts stay. An answer that was cut off, or lacks a line, must not replace what else the file has
 * there.
 */
function keptTexts(
  current: ImageMetadata,
  result: AiRecognitionResult,
  reply: Texts,
  own: Texts,
): Partial<Texts> {
  const { title, description, keywords } = current;
  // The split may have left little of the keywords.
  const found = Math.min(reply.keywords.length, result.keywords.length);
  const enough = resolveReadyMinKeywords();
  const joined = fillUpKeywords(own.keywords, result.keywords, readTunables().maxKeywords);
  const wouldMissSome = keywords.length >= enough && joined.length < enough;
  const keepsList =
    own.keywords.length >= enough || wouldMissSome || (found < FEW_KEYWORDS && found < keywords.length);
  return {
    ...(title && (own.title || !reply.title) && { title }),
    ...(description && (own.description || !reply.description) && { description }),
    keywords: keepsList ? keywords : joined,
  };
}

function withResult(current: ImageMetadata, result: AiRecognitionResult): ImageMetadata {
  const { title, description, keywords } = result;
  const chosen = hasCategory(current) ? current : result;
  const [category = '', category2 = ''] = [chosen.category, chosen.category2].filter(Boolean);
  return { ...current, title, description, keywords, category, category2 };
}

function hasCategory({ category, category2 }: ImageMetadata): boolean {
  return Boolean(category || category2);
}

function log(text: string): void {
  debugLog('ai', `[recognizeAndSave] ${text}`);
}
