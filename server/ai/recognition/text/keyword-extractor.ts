/* More keywords out of the model's long description, without asking the model again. */
import type { ItsFunction, WinkMethods } from 'wink-nlp';
import { errorText } from '../../../lib/error-text';
import { debugError } from '../../../lib/logger/debug-log';
import { isKeywordWorthy } from './keywords';

const KEYWORD_TAGS = new Set(['NOUN', 'PROPN', 'ADJ']);

/** The lemmas of a text's nouns and adjectives, the most frequent first. Never fails: it finds none. */
export async function extractKeywordsFromText(
  text: string,
  { max, existing = [] }: { max: number; existing?: readonly string[] },
): Promise<string[]> {
  if (max <= 0 || !text) return [];
  tagger ??= startTagger();
  const known = new Set(existing.map((keyword) => keyword.toLowerCase()));
  const counts = new Map<string, number>();
  for (const lemma of await tagger.then((nlp) => (nlp ? lemmasOf(text, nlp) : [])).catch(() => [])) {
    if (isKeywordWorthy(lemma) && !/\s/.test(lemma) && !known.has(lemma)) {
      counts.set(lemma, (counts.get(lemma) ?? 0) + 1);
    }
  }
  // The sort is stable, so of equals the one that came first stays first.
  const ranked = [...counts].sort(([, a], [, b]) => b - a);
  return ranked.slice(0, max).map(([lemma]) => lemma);
}

/** It takes 56 MB, and the single pass never needs it. */
let tagger: Promise<WinkMethods | null> | undefined;

async function startTagger(): Promise<WinkMethods | null> {
  try {
    const { default: winkNlp } = await import('wink-nlp');
    const { default: model } = await import('wink-eng-lite-web-model');
    return winkNlp(model, ['sbd', 'pos']);
  } catch (error) {
    debugError(
      'ai',
      `[keywordExtractor] the tagger failed to start, so the local keyword extractor will return an empty list on every call: ${errorText(error)}`,
    );
    return null;
  }
}

function lemmasOf(text: string, { readDoc, its }: WinkMethods): string[] {
  const tokens = readDoc(text).tokens();
  const tags = tokens.out(its.pos);
  const stopWords = tokens.out(its.stopWordFlag);
  const lemmas: unknown[] = tokens.out(its.lemma as ItsFunction<string>);
  return lemmas.flatMap((lemma, at) =>
    typeof lemma === 'string' && KEYWORD_TAGS.has(tags[at] ?? '') && !stopWords[at]
      ? [lemma.toLowerCase()]
      : [],
  );
}
