/** What stock metadata may look like, and when it is complete enough to submit. */
export interface MetadataFields {
  title: string;
  description: string;
  keywords: string[];
}

/**
 * Quotes and line breaks make an agency's CSV parser lose its columns, even when escaped by the book: one bad
 * title spoils every row after it. Text is cleaned of them as it enters, so no CSV writer has to.
 */
export function sanitizeMetadataText(value: string): string {
  // Line breaks are white space too, so one rule turns them and every other run into a single space.
  return value.replace(/["\0]/g, '').replace(/\s+/g, ' ').trim();
}

export function sanitizeMetadataFields(fields: {
  title: string;
  description: string;
  keywords: readonly unknown[];
}): MetadataFields {
  return {
    title: sanitizeMetadataText(fields.title),
    description: sanitizeMetadataText(fields.description),
    keywords: fields.keywords
      .filter((keyword) => typeof keyword === 'string')
      .map(sanitizeMetadataText)
      .filter((keyword) => keyword !== ''),
  };
}

/**
 * Chinese keyboards type "，" and "、" where others type a comma, file managers and other photo programs put a semicolon
 * there, and a spreadsheet puts a line break or a tab between its cells.
 */
export function parseKeywordList(text: string): string[] {
  return text
    .split(/[,，、;；\n\r\t]/)
    .map((keyword) => keyword.trim())
    .filter(Boolean);
}

/** The only definition of "ready to submit". Resolve the floor once a batch, not once a file. */
export function isMetadataReady(fields: MetadataFields, minKeywords: number): boolean {
  return missingMetadata(fields, minKeywords).length === 0;
}

/** What keeps a file from being ready. */
export function missingMetadata(
  { title, description, keywords }: MetadataFields,
  minKeywords: number,
): (keyof MetadataFields)[] {
  const missing: (keyof MetadataFields)[] = [];
  if (title.trim() === '') missing.push('title');
  if (description.trim() === '') missing.push('description');
  if (keywords.length < Math.max(1, minKeywords)) missing.push('keywords');
  return missing;
}

/** Reads the stored keyword floor; a value that is no positive whole number gives the fallback. */
export function parseMinKeywords(stored: string | null, fallback: number): number {
  const text = (stored ?? '').trim();
  const floor = /^[+-]?[\d.]+(e[+-]?\d+)?$/i.test(text) ? Number(text) : 0;
  return Number.isInteger(floor) && floor > 0 ? floor : fallback;
}
