/**
 * The language of the search field: `&` means "and", `|` means "or", and `&` binds tighter. A backslash before
 * one of them makes it an ordinary character. The answer is a list of groups of terms: a file is found when all
 * terms of any group match. In a pattern `|` has its own meaning, so only `&` splits there.
 */
export function parseBooleanQuery(query: string, isRegex: boolean): string[][] {
  if (isRegex) return [termsOf(query)].filter((terms) => terms.length > 0);
  return splitUnescaped(query, '|')
    .map((group) => termsOf(group).map((term) => term.replace(/\\([&|])/g, '$1')))
    .filter((terms) => terms.length > 0);
}

/** Splits at an operator that has no backslash before it. All backslashes stay. */
function splitUnescaped(text: string, operator: '&' | '|'): string[] {
  const parts = [''];
  // A backslash takes the character after it along, so a pair of backslashes escapes nothing that follows.
  for (const piece of text.match(/\\.|./gs) ?? []) {
    if (piece === operator) parts.push('');
    else parts[parts.length - 1] += piece;
  }
  return parts;
}

function termsOf(group: string): string[] {
  return splitUnescaped(group, '&')
    .map((term) => term.trim())
    .filter((term) => term !== '');
}
