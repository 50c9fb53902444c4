import type { WritableMetadata } from '../../../../common/library/writable-metadata';

/* Which texts go into a picture, and under which tags. */

export const FILE_FIELDS = ['title', 'description', 'keywords', 'copyright', 'creator', 'country'] as const;
export type FileField = (typeof FILE_FIELDS)[number];

/** A field that is left out stays as the file has it; an empty one is taken out of the file. */
export type FileTexts = Partial<Pick<WritableMetadata, FileField>>;

export type TagValues = Record<string, string | string[]>;

/** What Windows shows as the subject, and reads before the description. */
const WINDOWS_SUBJECT = 'EXIF:XPSubject';

export function pickTexts(metadata: WritableMetadata, fields: readonly FileField[]): FileTexts {
  return Object.fromEntries(fields.map((field) => [field, metadata[field]]));
}

export function changedFields(before: WritableMetadata, after: WritableMetadata): FileField[] {
  return FILE_FIELDS.filter(
    (field) =>
      before[field] !== after[field] && JSON.stringify(before[field]) !== JSON.stringify(after[field]),
  );
}

export function tagsOf({ title, description, keywords, copyright, creator, country }: FileTexts): TagValues {
  const tags: TagValues = {};
  const put = (iptc: string, xmp: string, value: string | string[]) => {
    tags[`IPTC:${iptc}`] = value;
    tags[xmp] = value;
  };
  // Unless a language is named, ExifTool deletes the translations. They go only when the text itself does.
  const putTranslatable = (iptc: string, xmp: string, text: string) =>
    put(iptc, text ? `${xmp}-x-default` : xmp, text);

  if (title !== undefined) putTranslatable('ObjectName', 'XMP-dc:Title', toValue(title).trim());
  if (description !== undefined) {
    const text = toValue(description).trim();
    putTranslatable('Caption-Abstract', 'XMP-dc:Description', text);
    tags[WINDOWS_SUBJECT] = toSurrogateEntities(text);
  }
  if (keywords !== undefined) put('Keywords', 'XMP-dc:Subject', keywords.map(toValue));
  if (copyright !== undefined) putTranslatable('CopyrightNotice', 'XMP-dc:Rights', toValue(copyright));
  if (creator !== undefined) put('By-line', 'XMP-dc:Creator', toValue(creator));
  // No country means that none is known, not that the file's is wrong.
  if (country) put('Country-PrimaryLocationName', 'XMP-photoshop:Country', toValue(country));
  return tags;
}

/** The client refuses a whole write for one NUL, and XMP has no place for the other control characters. */
export function toValue(text: string): string {
  return escapeEntities(text.replace(/[^\P{Cc}\t\n\r]/gu, ''));
}

/** Values travel as HTML text, in which exiftool-vendored 35 does not mark what only looks like an entity. */
function escapeEntities(text: string): string {
  return text.replace(/&(?=#?\w+;)/g, '&amp;');
}

/** ExifTool 13 cuts emoji in half in this tag, unless it is given both halves. */
export function toSurrogateEntities(text: string): string {
  return text.replace(/[\u{10000}-\u{10ffff}]/gu, (c) => `&#${c.charCodeAt(0)};&#${c.charCodeAt(1)};`);
}
