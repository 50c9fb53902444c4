import { parseKeywordList } from '../../../common/library/metadata-text';

/** The same list when the text holds nothing new. */
export function addKeywords(keywords: string[], text: string): string[] {
  const all = [...new Set([...keywords, ...parseKeywordList(text)])];
  const added = all.slice(new Set(keywords).size);
  return added.length > 0 ? [...keywords, ...added] : keywords;
}
