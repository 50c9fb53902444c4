import type { Page } from 'puppeteer-core';
import {
  type ContributionUpdate,
  fetchSuggestions,
  type GettyContribution,
  type GettyKeyword,
} from '../../portal/api/contributions';
import { logAs } from '../../portal/log';

/** The portal's own `max_keyword_count` says 50, but it takes 60. */
const GETTY_MAX_KEYWORDS = 60;

const log = logAs('getty-meta');

/** Terms outside the portal's vocabulary are the first to go. */
export function capGettyKeywords(keywords: GettyKeyword[]): GettyKeyword[] {
  if (keywords.length <= GETTY_MAX_KEYWORDS) return keywords;
  const red = keywords.filter(({ valid }) => valid === false);
  return [...keywords.filter(({ valid }) => valid !== false), ...red].slice(0, GETTY_MAX_KEYWORDS);
}

export function mergeKeywords(
  existing: readonly GettyKeyword[],
  suggestions: readonly GettyKeyword[],
): GettyKeyword[] {
  const known = new Set(existing.map(({ term }) => term.toLowerCase()));
  const added = suggestions
    .filter(({ term }) => !known.has(term.toLowerCase()))
    .map(({ term, term_id }) => ({ term, term_id, valid: true, readonly: false }));
  return capGettyKeywords([...existing, ...added]);
}

export async function enrichWithSuggestions(
  page: Page,
  contributions: readonly GettyContribution[],
  entries: readonly ContributionUpdate[],
): Promise<ContributionUpdate[]> {
  log(`Enriching ${contributions.length} contribution(s) with suggestions...`);
  const suggestionsById = new Map(
    await Promise.all(contributions.map(async (row) => [row.id, await fetchSuggestions(page, row)] as const)),
  );
  const enriched = entries.map((entry) => {
    const suggestions = suggestionsById.get(entry.id) ?? [];
    const keywords = mergeKeywords(entry.keywords ?? [], suggestions);
    log(`  ${entry.id}: +${suggestions.length} suggestions → ${keywords.length} total keywords`);
    return { ...entry, keywords };
  });
  log('Enrichment complete');
  return enriched;
}
