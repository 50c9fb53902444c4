/* The model describes the picture at length, and a second request turns that description into JSON. */
import { within } from '../../lib/waits';
import { ensureLlamacppReady } from '../llamacpp/readiness';
import { OutputLimitError } from '../providers/openai-wire';
import { type ConfiguredStep, getProviderAndConfig } from '../providers/provider-config';
import { startOllamaIfPinned } from '../providers/vision-ollama';
import {
  ask,
  askAboutPicture,
  describeReply,
  describeStep,
  emptyReply,
  type Inquiry,
  note,
  promptText,
  stepFailure,
} from './inquiry';
import { extractKeywordsFromText } from './text/keyword-extractor';
import { isAnswer, isEmptyReply, NO_JSON, type ParsedReply, parseRecognitionResponse } from './text/parsing';
import {
  buildCategoryOnlyPrompt,
  buildExtractPrompt,
  buildVideoVisionPrompt,
  buildVisionPrompt,
} from './text/prompts';

const NO_DESCRIPTION = 'No description found in AI response';
const LONGEST_REFUSAL = 400;

export async function askInTwoSteps(inquiry: Inquiry, includeCategory: boolean): Promise<ParsedReply> {
  const { name, tunables, signal } = inquiry;
  const extractor = getProviderAndConfig('extract');
  const description = await describePicture(inquiry);
  // Not earlier: the vision model may have pushed this one out of memory.
  if (tunables.separateExtractModel) {
    await ensureLlamacppReady(extractor.provider.name, { step: 'extract', signal });
    // The check before a batch starts Ollama only for the vision step.
    await within(Infinity, startOllamaIfPinned(extractor), signal);
  }
  const parsed = await extract(inquiry, extractor, description, includeCategory);
  note(name, `result: ${describeReply(parsed)}`);
  const moreKeywords = await drawKeywords(inquiry, parsed, description);
  await fillInCategory(inquiry, extractor, parsed, description);
  return { ...parsed, moreKeywords };
}

async function describePicture(inquiry: Inquiry): Promise<string> {
  const { name, mediaType, imageBase64, context, vision } = inquiry;
  const messages =
    mediaType === 'video'
      ? buildVideoVisionPrompt([imageBase64], context)
      : buildVisionPrompt(imageBase64, context);
  note(name, `VISION step start (${describeStep(vision)})`);
  const description = await askAboutPicture(inquiry, messages, 'VISION');
  // Some first say what they cannot tell, and then describe the picture at length all the same.
  if (description.trim().length > LONGEST_REFUSAL || isAnswer(description)) return description;
  // Out of nothing the second step would invent a picture.
  throw emptyReply(inquiry, 'VISION', NO_DESCRIPTION, description);
}

/** Asks again while the reply cannot be read. A request that fails is for the batch to repeat. */
async function extract(
  inquiry: Inquiry,
  extractor: ConfiguredStep,
  description: string,
  includeCategory: boolean,
): Promise<ParsedReply> {
  const { name, context, tunables, signal, debug } = inquiry;
  const { minKeywords, maxKeywords, extractRetries } = tunables;
  const messages = buildExtractPrompt(description, context, { ...tunables, includeCategory });
  debug.extractPrompt = promptText(messages);
  const limits = `kwMin=${minKeywords}, kwMax=${maxKeywords}, retries=${extractRetries}`;
  note(name, `EXTRACT step start (${describeStep(extractor)}, ${limits})`);

  const attempts = extractRetries + 1;
  const started = Date.now();
  for (let attempt = 1; attempt <= attempts; attempt++) {
    const reply = await ask(extractor, messages, signal).catch((error: unknown) => {
      // It may think less the next time, and costs nothing.
      const mayDoBetter = extractor.provider.name === 'ollama' && error instanceof OutputLimitError;
      if (mayDoBetter && attempt < attempts) return '';
      throw stepFailure(inquiry, error, `EXTRACT FAILED (attempt ${attempt})`, 'Extract step failed');
    });
    const parsed = tryToParse(reply);
    if (parsed && !isEmptyReply(parsed)) {
      note(name, `EXTRACT parsed OK (attempt ${attempt}, ${Date.now() - started}ms)`);
      debug.extractResponse = reply;
      return parsed;
    }
    note(name, `EXTRACT parse failed (attempt ${attempt}/${attempts}), ${reply.length} chars`);
    debug.extractRetries = [...(debug.extractRetries ?? []), reply];
  }
  throw emptyReply(inquiry, 'EXTRACT', NO_JSON, debug.extractRetries?.at(-1) ?? '');
}

async function drawKeywords(
  { name, tunables }: Inquiry,
  { keywords }: ParsedReply,
  description: string,
): Promise<string[]> {
  const { maxKeywords } = tunables;
  const added = await extractKeywordsFromText(description, {
    max: maxKeywords - keywords.length,
    existing: keywords,
  });
  const total = keywords.length + added.length;
  if (added.length > 0) note(name, `local-extract added ${added.length} kws (total=${total}/${maxKeywords})`);
  return added;
}

/** A file is worth having without a category, so nothing that goes wrong here fails it. */
async function fillInCategory(
  { name, context, tunables, signal }: Inquiry,
  extractor: ConfiguredStep,
  parsed: ParsedReply,
  description: string,
): Promise<void> {
  const budget = tunables.fillRetries;
  let used = 0;
  if (budget > 0 && !parsed.category) {
    note(name, `fill-in loop start (budget=${budget}, cat=none)`);
    const messages = buildCategoryOnlyPrompt(description, context);
    for (; used < budget && !parsed.category && !signal?.aborted; used++) {
      const found = await ask(extractor, messages, signal).then(tryToParse, () => null);
      parsed.category = found?.category;
      parsed.category2 = found?.category2;
    }
  }
  note(name, `fill-in done (used=${used}/${budget}, cat=${parsed.category ?? 'none'})`);
}

function tryToParse(reply: string): ParsedReply | null {
  try {
    return parseRecognitionResponse(reply);
  } catch {
    return null;
  }
}
