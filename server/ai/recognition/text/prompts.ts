/* Every text that a recognition sends. Small models react to each character, so even the oddities stay. */
import type { AiMessage } from '../../core/provider';
import { CATEGORY_DESCRIPTIONS } from './categories';

interface Targets {
  maxKeywords?: number;
  titleWords?: number;
  descriptionWords?: number;
}

export function buildVisionPrompt(imageBase64: string, context?: string): AiMessage[] {
  return [
    aboutImage(imageBase64, context, [
      'Make ultra detailed description for this image, not less than 200 words.',
      'Describe the main subject, setting, colors, mood, lighting, composition,',
      'and any notable details visible in the image.',
      ENGLISH_ONLY,
    ]),
  ];
}

export function buildVideoVisionPrompt(imagesBase64: readonly string[], context?: string): AiMessage[] {
  const [first = '', ...additionalImages] = imagesBase64;
  const message = aboutImage(first, context, [
    'This single image is a contact sheet of keyframes from ONE continuous video clip, arranged in time order (left to right, top to bottom). Treat them as one VIDEO playing over time. Describe this VIDEO — not individual frames or images.',
    'Write as if you are watching the video play. Make ultra detailed description, not less than 200 words.',
    'Describe the scene, subject, movement, camera motion, setting, colors, mood, lighting, and any notable details.',
    'IMPORTANT: Never use words like "still image", "series of images", "frame", or "photograph". This is a VIDEO.',
    'Do NOT describe it as a grid, collage, or set of photos, and do not mention the layout or the numbers. This is a VIDEO.',
    ENGLISH_ONLY,
  ]);
  return [{ ...message, additionalImages }];
}

/** Numbered keywords make a model count them, and stop. */
export function buildSimplePrompt(
  imageBase64: string,
  context?: string,
  { mediaType = 'image', ...targets }: Targets & { mediaType?: 'image' | 'video' } = {},
): AiMessage[] {
  const { maxKeywords, titleWords, descriptionWords } = withDefaults(targets);
  return [
    aboutImage(imageBase64, context, [
      `Describe this ${mediaType}. English only.`,
      'Return ONLY these labeled lines, nothing else:',
      `Subject: <a subject of about ${titleWords} words>`,
      `DESCRIPTION: <about ${descriptionWords} words description for stock photography>`,
      `KEYWORDS: 1:word, 2:word, 3:word, ..., ${maxKeywords}:word`,
      '',
      `Provide exactly ${maxKeywords} keywords numbered 1 to ${maxKeywords}. Each must be an English word, no duplicates. Stop after ${maxKeywords}.`,
    ]),
  ];
}

export function buildExtractPrompt(
  imageDescription: string,
  context?: string,
  { includeCategory = true, ...targets }: Targets & { includeCategory?: boolean } = {},
): AiMessage[] {
  const { maxKeywords, titleWords, descriptionWords } = withDefaults(targets);
  const keywordsLine = `  "keywords": ["keyword1", "keyword2", ..."keyword${maxKeywords}",]`;
  const categoryRule =
    '- Category: from this list pick two categories that best fit the image, no more than two';
  return aboutDescription(imageDescription, context, [
    'From the image description below, extract stock photography metadata.',
    JSON_FORMAT,
    '',
    '{',
    `  "subject": "<two short sentences describing the image, about ${titleWords} words total>",`,
    `  "description": "about ${descriptionWords} words description for stock photography",`,
    ...(includeCategory ? [`${keywordsLine},`, CATEGORY_MEMBER] : [keywordsLine]),
    '}',
    '',
    'Rules:',
    `- subject: write TWO short sentences (about ${titleWords} words total) describing the scene`,
    `- Description: about ${descriptionWords} words, factual, stock-photography style`,
    `- Keywords: ${maxKeywords} Keywords, lowercase, no duplicates`,
    JSON_ONLY,
    ...(includeCategory ? [categoryRule, ...CATEGORY_LINES] : []),
  ]);
}

export function buildCategoryOnlyPrompt(imageDescription: string, context?: string): AiMessage[] {
  return aboutDescription(imageDescription, context, [
    'From the image description below, pick stock-photography categories.',
    JSON_FORMAT,
    '',
    '{',
    CATEGORY_MEMBER,
    '}',
    '',
    'Rules:',
    '- Category: pick ONE or TWO categories from the list below that best fit the image, no more than two',
    '- Use the EXACT canonical names from this list:',
    ...CATEGORY_LINES,
    JSON_ONLY,
  ]);
}

const ENGLISH_ONLY = '**Return english description only, no others else.';
const JSON_FORMAT = 'Return JSON only in this exact format:';
const JSON_ONLY = '- Return valid JSON only, no other text';
const CATEGORY_MEMBER = '  "Category": ["category", "category2"]';
const CATEGORY_LINES = Object.entries(CATEGORY_DESCRIPTIONS).map(([name, hint]) => `// "${name}" - ${hint}`);

function withDefaults({ maxKeywords = 50, titleWords = 12, descriptionWords = 20 }: Targets) {
  return { maxKeywords, titleWords, descriptionWords };
}

function aboutImage(imageBase64: string, context: string | undefined, instruction: string[]): AiMessage {
  const lines = context ? [context, '', ...instruction] : instruction;
  return { role: 'user', text: lines.join('\n'), imageBase64, imageMimeType: 'image/jpeg' };
}

function aboutDescription(
  description: string,
  context: string | undefined,
  instruction: string[],
): AiMessage[] {
  const lines = [...instruction, '  Image description:', description + (context ?? '')];
  return [{ role: 'user', text: lines.join('\n') }];
}
