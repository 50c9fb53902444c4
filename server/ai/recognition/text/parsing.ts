/* From what a model wrote to title, description, keywords and categories. */
import type { AiRecognitionResult } from '../../../../common/ai/recognition';
import { type CategoryPair, categoryPair } from './categories';

export type ParsedReply = Omit<AiRecognitionResult, 'debugLog'>;

export const NO_JSON = 'No valid JSON found in AI response';
const MAX_KEYWORD_LENGTH = 50;

/** The reply to an extract or a category request. Fails when it holds no JSON. */
export function parseRecognitionResponse(raw: string): ParsedReply {
  const value = readJson(raw);
  if (value === null) throw new Error(NO_JSON);
  const { subject, title, description, keywords, Category, category, categories } = value as Record<
    string,
    unknown
  >;
  return {
    title: textsIn([subject, title])[0] ?? '',
    description: textsIn([description])[0] ?? '',
    keywords: cleanKeywords(Array.isArray(keywords) ? textsIn(keywords) : []),
    ...readCategories(Category ?? category ?? categories),
  };
}

/** The reply of the single pass. Never fails: what has no label is empty. */
export function parseLabeledLinesResponse(raw: string): ParsedReply {
  const lines = raw.split(/\r?\n/);
  const entries = labelledValue(lines, 'KEYWORDS').split(',');
  return {
    title: labelledValue(lines, 'Subject'),
    description: labelledValue(lines, 'DESCRIPTION'),
    keywords: cleanKeywords(entries.map((entry) => entry.replace(/^\s*\d+\s*[:.)-]/, '').trim())),
  };
}

/** A refusal or an answer in another form. Stored, it would erase the texts that the file has. */
export function isEmptyReply({ title, description, keywords }: ParsedReply): boolean {
  return !title && !description && keywords.length === 0;
}

/** Models put fences and prose around their JSON, whatever they are told. */
function readJson(raw: string): unknown {
  const text = (/```(?:json)?([\s\S]*?)```/.exec(raw)?.[1] ?? raw).trim();
  try {
    return JSON.parse(text);
  } catch {
    const [start, end] = [text.indexOf('{'), text.lastIndexOf('}')];
    if (start < 0 || end < start) throw new Error(NO_JSON);
    return JSON.parse(text.slice(start, end + 1));
  }
}

function readCategories(value: unknown): CategoryPair {
  const [first, second] = textsIn(Array.isArray(value) ? value : [value]).filter(Boolean);
  return categoryPair(first, second);
}

function textsIn(values: unknown[]): string[] {
  return values.filter((value) => typeof value === 'string').map((text) => text.trim());
}

function cleanKeywords(entries: string[]): string[] {
  const keywords = entries.map((entry) => entry.toLowerCase());
  return [...new Set(keywords.filter((keyword) => keyword && keyword.length <= MAX_KEYWORD_LENGTH))];
}

/** Labels come as bullets, as headings and in bold, with the colon inside or outside the asterisks. */
function labelledValue(lines: string[], label: string): string {
  const start = new RegExp(`^[*#>\\s-]*${label}\\**:[*\\s]*`, 'i');
  const line = lines.find((candidate) => start.test(candidate)) ?? '';
  return line.replace(start, '').replace(/(?<![*\s])[*\s]+$/, '');
}
