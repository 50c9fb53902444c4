import {
  SAME_SIGNS,
  type SearchField,
  smallLetters,
  spellingsOf,
  withPlainSigns,
} from '../../../common/library/search';
import { prepared } from '../storage/database';
import { allOf, anyOf, type Condition } from './conditions';

/* How a typed term is looked for in the columns of the index. */

interface TextOptions {
  caseSensitive: boolean;
  /** The whole column, or one whole keyword, must equal the term. */
  exactMatch: boolean;
  /** Only spaces separate words. */
  wholeWord: boolean;
}

export const FIELD_COLUMNS = {
  filename: 'file_path',
  keywords: 'keywords',
  title: 'title',
  description: 'description',
} as const satisfies Record<SearchField, string>;

/** The term must match in one of the fields. */
export function buildTermClause(
  term: string,
  fields: readonly SearchField[],
  options: TextOptions,
): Condition {
  const conditions = fields.map((field) => buildTextFieldClause(term, field, options));
  if (fields.includes('filename')) conditions.push(...withFileId(term));
  return anyOf(conditions);
}

function buildTextFieldClause(term: string, field: SearchField, options: TextOptions): Condition {
  const column = FIELD_COLUMNS[field];
  const { caseSensitive, exactMatch, wholeWord } = options;
  // Keywords are stored as a JSON list, in which a backslash is written twice.
  const text = withoutEscapes(field === 'keywords' ? term.replaceAll('\\', '\\\\') : term);
  if (field === 'keywords' && (exactMatch || wholeWord)) {
    return matchPattern(column, `%"${text}"%`, caseSensitive);
  }
  if (exactMatch) return matchPattern(column, literally(term), caseSensitive);
  if (wholeWord) {
    // The first test is the quicker one and lets few rows through to the second.
    return allOf([
      matchPattern(column, `%${text}%`, caseSensitive),
      matchPattern(`' ' || ${column} || ' '`, `% ${text} %`, caseSensitive),
    ]);
  }
  const isWholeColumn = /[*?]/.test(text);
  const pattern = isWholeColumn ? text.replaceAll('*', '%').replaceAll('?', '_') : `%${text}%`;
  return matchPattern(column, pattern, caseSensitive);
}

/** The path contains exactly this text, in whatever case. */
export function pathContains(text: string): Condition {
  return matchPattern(FIELD_COLUMNS.filename, `%${literally(text)}%`, false);
}

/** An agency's id names one file, whatever the options say about texts. */
function withFileId(term: string): Condition[] {
  const paths = prepared<{ file_path: string }>(
    `SELECT file_path FROM adobe_submissions WHERE file_id = @term
     UNION SELECT file_path FROM shutter_submissions WHERE file_id = @term
     UNION SELECT file_path FROM getty_submissions WHERE file_id = @term`,
  ).all({ term });
  return paths.map((row) => ({ sql: 'file_path = ?', values: [row.file_path] }));
}

/** What was typed keeps `%` and `_` as wildcards, but has no escapes. */
function withoutEscapes(text: string): string {
  return text.replaceAll('\\', '\\\\');
}

function literally(text: string): string {
  return text.replace(/[\\%_]/g, '\\$&');
}

/** Finds `pattern`, one of LIKE with the backslash as its escape character, with whichever signs and accents it is written. */
function matchPattern(expression: string, pattern: string, caseSensitive: boolean): Condition {
  const match = (text: string) => matchSpelling(expression, text, caseSensitive);
  const spellings = spellingsOf(pattern);
  const common = withPlainSigns(pattern)
    .normalize('NFD')
    .split(/.\p{M}+|['-]/u)
    .filter(
      (part) =>
        part !== pattern && /[\p{L}\p{N}]/u.test(part) && spellings.every((text) => text.includes(part)),
    );
  // What all spellings have in common is found more quickly and lets few rows through to the last test.
  return allOf([...common.map((part) => match(`%${part}%`)), anyOf(spellings.map(match))]);
}

/** SQLite refuses patterns of more than 50,000 bytes, and a letter may take eleven. No text in the index is as long. */
const LONGEST_PATTERN = 4000;

/**
 * LIKE ignores case, but only that of A to Z. So GLOB takes over where case counts, and where other characters have
 * several forms.
 */
function matchSpelling(expression: string, pattern: string, caseSensitive: boolean): Condition {
  if (pattern.length > LONGEST_PATTERN) return anyOf([]);
  if (!caseSensitive && !hasOtherForms(pattern)) {
    // Naming the escape character costs time in every row.
    const escapeClause = pattern.includes('\\') ? " ESCAPE '\\'" : '';
    return { sql: `${expression} LIKE ?${escapeClause}`, values: [pattern] };
  }
  return anyOf(
    toGlobs(pattern, caseSensitive).map((glob) => ({ sql: `${expression} GLOB ?`, values: [glob] })),
  );
}

function hasOtherForms(text: string): boolean {
  return [...text].some((char) => !/[a-z]/i.test(char) && formsOf(char, false).length > 1);
}

function formsOf(char: string, caseSensitive: boolean): string[] {
  const signs = SAME_SIGNS.find((same) => same.includes(char));
  if (signs) return [...signs];
  if (caseSensitive) return [char];
  const small = smallLetters(char);
  const cases = new Set([char, small, small.toUpperCase()]);
  return [...cases].filter((other) => [...other].length === 1);
}

/**
 * A character with several forms becomes a set of them. The first one is spelled out in patterns of their own, because
 * SQLite skips ahead to a letter quickly, but not to a set.
 */
function toGlobs(pattern: string, caseSensitive: boolean): string[] {
  const parts = (pattern.match(/\\?./gsu) ?? []).map((piece) => {
    if (piece === '%') return ['*'];
    if (piece === '_') return ['?'];
    const char = [...piece].at(-1)!;
    if ('*?['.includes(char)) return [`[${char}]`];
    return formsOf(char, caseSensitive);
  });
  const first = parts.findIndex((cases) => cases.length > 1);
  const render = (cases: string[]) => (cases.length > 1 ? `[${cases.join('')}]` : cases[0]);
  if (first < 0) return [parts.map(render).join('')];
  return parts[first]!.map((char) => parts.with(first, [char]).map(render).join(''));
}
