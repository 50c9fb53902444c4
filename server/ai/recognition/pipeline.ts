/* One photo or video becomes stock metadata. Nothing is stored here but the place, in the folder's hints. */
import { basename } from 'node:path';
import type { AiDebugLog, AiRecognitionResult } from '../../../common/ai/recognition';
import { debugLog } from '../../lib/logger/debug-log';
import { within } from '../../lib/waits';
import { isVideoFile } from '../../services/sources/scanner';
import { prepared } from '../../services/storage/database';
import { storedForm } from '../../services/storage/stored-paths';
import { AiRecognitionError, abortError } from '../core/errors';
import { ensureLlamacppReady } from '../llamacpp/readiness';
import { getProviderAndConfig } from '../providers/provider-config';
import { type FolderHints, formatFolderContext, readFolderData, withShotSpeed } from './hints/folder-context';
import { autoDetectAndSaveLocation, isGpsOn } from './hints/place';
import { applyPrefixes } from './hints/prefixes';
import { checkStop, type Inquiry, note } from './inquiry';
import { prepareVideoForAi } from './media';
import { prepareAhead, takePicture } from './picture-ahead';
import { askInSinglePass } from './single-pass';
import { categoryPair } from './text/categories';
import {
  clampKeywords,
  deduplicatePlurals,
  splitToSingleWords,
  trimToWordTarget,
  withForcedKeywords,
} from './text/keywords';
import type { ParsedReply } from './text/parsing';
import { readTunables, type Tunables } from './tunables';
import { askInTwoSteps } from './two-step';

export interface RecognitionOptions {
  /** Whether the extract request asks for categories. It does unless told otherwise. */
  includeCategory?: boolean;
  /** Separated by commas; in place of the folder's keywords, even when empty. */
  keywordsOverride?: string;
  /** A stop within a request arrives as an `AiRecognitionError`: tell it from a failure by this signal. */
  signal?: AbortSignal;
  /** Another address for the request of the single pass. */
  endpointOverride?: string;
  /** The file that will be asked for after this one. */
  nextFile?: string;
}

export type TextField = 'title' | 'description' | 'keywords';

interface Recognition extends AiRecognitionResult {
  /** The model's own texts, without the prefixes, the folder's keywords and what else fills a field. */
  reply: Pick<ParsedReply, TextField>;
}

export async function recognizeImage(
  filePath: string,
  { includeCategory = true, keywordsOverride, signal, endpointOverride, nextFile }: RecognitionOptions = {},
): Promise<Recognition> {
  const name = basename(filePath);
  const started = Date.now();
  debugLog('ai', `[recognizeImage] START ${name}`);
  const vision = getProviderAndConfig();
  await ensureLlamacppReady(vision.provider.name, { signal });

  const tunables = readTunables();
  const { singlePass, imageSize, videoSize } = tunables;
  if (singlePass && endpointOverride) vision.config.apiUrl = endpointOverride;
  const mode = `mode=${singlePass ? 'simple' : 'two-step'}, imageSize=${imageSize}, videoSize=${videoSize}`;
  note(name, `vision: ${vision.config.model}@${vision.config.apiUrl}, ${mode}`);
  const mediaType = isVideoFile(filePath) ? 'video' : 'image';

  checkStop(signal);
  // Side by side: one waits for the disk and the service of places, the other for the processor.
  const preparing = Promise.all([
    gatherHints(filePath),
    mediaType === 'video' ? videoPicture(filePath, videoSize) : photoPicture(filePath, imageSize),
  ]);
  const material = await within(Infinity, preparing, signal);
  if (material.outcome !== 'done') throw abortError();
  const [hints, imageBase64] = material.value;
  if (nextFile && !isVideoFile(nextFile)) prepareAhead(nextFile, imageSize);
  if (keywordsOverride !== undefined) hints.keywords = keywordsOverride;
  const context = withShotSpeed(
    formatFolderContext(hints),
    mediaType === 'video' ? shotSpeedOf(filePath) : null,
  );
  if (context) note(name, `folder context: ${context.length} chars`);

  const debug: AiDebugLog = {};
  const inquiry: Inquiry = { name, mediaType, imageBase64, context, vision, tunables, signal, debug };
  const reply = await (singlePass ? askInSinglePass(inquiry) : askInTwoSteps(inquiry, includeCategory));
  const parsed = { ...reply, keywords: [...reply.keywords, ...(reply.moreKeywords ?? [])] };

  const categories = categoryPair(parsed.category ?? hints.category, parsed.category2 ?? hints.category2);
  const { category = 'none', category2 = 'none' } = categories;
  note(name, `pre-tail result: kw=${parsed.keywords.length}, cat=${category}, cat2=${category2}`);
  const result = { ...polish(parsed, hints.keywords ?? '', tunables), ...categories, debugLog: debug };
  checkStop(signal);
  const { title, description, keywords } = await applyPrefixes(result, filePath, hints);

  const outcome = `title=${title.length}ch, desc=${description.length}ch, kw=${keywords.length}, cat=${category}`;
  debugLog('ai', `[recognizeImage] DONE ${name} (${Date.now() - started}ms) — ${outcome}`);
  return { ...result, reply };
}

/** The folder's hints with the file's own place, or with no detected place at all where GPS is off. */
async function gatherHints(filePath: string): Promise<FolderHints> {
  const hints = await readFolderData(filePath);
  if (!isGpsOn(hints)) return { ...hints, 'gps-location': '', 'gps-keywords': '' };
  return { ...hints, ...(await autoDetectAndSaveLocation(filePath)) };
}

function shotSpeedOf(filePath: string): string | null | undefined {
  const query = prepared<{ shot_speed: string | null }>(
    'SELECT shot_speed FROM image_metadata WHERE file_path = ?',
  );
  return query.get(storedForm(filePath))?.shot_speed;
}

async function photoPicture(filePath: string, size: number): Promise<string> {
  const picture = await takePicture(filePath, size);
  note(basename(filePath), `image prepared (base64 ${kilobytes(picture)}KB)`);
  return picture;
}

async function videoPicture(filePath: string, size: number): Promise<string> {
  const pictures = await prepareVideoForAi(filePath, size);
  note(basename(filePath), `video: ${pictures.length} frame(s) (${kilobytes(pictures.join(''))}KB)`);
  if (!pictures[0]) throw new AiRecognitionError('No video frames extracted for AI', {}, 'no-frames');
  return pictures[0];
}

function kilobytes(base64: string): number {
  return Math.round(base64.length / 1024);
}

/** The order matters: the user's keywords are not split and survive the cut, and the fill-up sees the whole text. */
function polish(
  { title, description, keywords }: ParsedReply,
  forced: string,
  tunables: Tunables,
): ParsedReply {
  const words = tunables.splitKeywords ? splitToSingleWords(keywords) : keywords;
  const merged = deduplicatePlurals(withForcedKeywords(words, forced));
  return {
    title: trimToWordTarget(title, tunables.titleWords),
    description: trimToWordTarget(description, tunables.descriptionWords),
    keywords: clampKeywords(merged, description, tunables.minKeywords, tunables.maxKeywords),
  };
}
