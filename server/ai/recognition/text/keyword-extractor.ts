/* More keywords out of the model's long description, without asking the model again. */
import { isKeywordWorthy, withoutAbsent } from './keywords';
import { tag } from './tagger';

const KEYWORD_TAGS = new Set(['NOUN', 'PROPN', 'ADJ']);
/** What a description says of any picture. */
const PICTURE_WORDS = new Set(
  'image picture photo photograph scene viewer composition mood atmosphere overall visible'.split(' '),
);

/** The lemmas of a text's nouns and adjectives, the most frequent first. Never fails: it finds none. */
export async function extractKeywordsFromText(
  text: string,
  { max, existing = [] }: { max: number; existing?: readonly string[] },
): Promise<string[]> {
  if (max <= 0 || !text) return [];
  const known = new Set(existing.map((keyword) => keyword.toLowerCase()));
  const counts = new Map<string, number>();
  for (const token of await tag(withoutAbsent(text))) {
    if (typeof token.lemma !== 'string' || token.isStopWord || !KEYWORD_TAGS.has(token.partOfSpeech))
      continue;
    const lemma = token.lemma.toLowerCase();
    if (isKeywordWorthy(lemma) && !PICTURE_WORDS.has(lemma) && !/\s/.test(lemma) && !known.has(lemma)) {
      counts.set(lemma, (counts.get(lemma) ?? 0) + 1);
    }
  }
  // The sort is stable, so of equals the one that came first stays first.
  const ranked = [...counts].sort(([, a], [, b]) => b - a);
  return ranked.slice(0, max).map(([lemma]) => lemma);
}
