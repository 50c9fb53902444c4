import type { ImageMetadata } from '../../../../../common/library/records';
import { metadataFromTags } from '../embedded-import';
import type { EmbeddedTags } from '../embedded-tags';
import { inOneLine, isPoorCopy } from '../poor-copies';
import { type FileTexts, type TagValues, toSurrogateEntities, toValue } from '../text-tags';

/**
 * The tags that the import reads besides those that we write. Other programs put the same texts there, and an old one
 * would come back when the file is met anew.
 */
const COPIES = [
  ['title', 'iptc', 'Headline', 'IPTC:Headline'],
  ['title', 'xmp', 'Headline', 'XMP-photoshop:Headline'],
  ['title', 'exif', 'XPTitle', 'EXIF:XPTitle'],
  ['description', 'exif', 'ImageDescription', 'EXIF:ImageDescription'],
  ['keywords', 'exif', 'XPKeywords', 'EXIF:XPKeywords'],
  ['copyright', 'exif', 'Copyright', 'EXIF:Copyright'],
  ['creator', 'exif', 'Artist', 'EXIF:Artist'],
] as const;

/** What goes into those of them that hold the text which the file shows until now, or its beginning. */
export function copiesOf(texts: FileTexts, found: EmbeddedTags): TagValues {
  const shown = metadataFromTags(found);
  const tags: TagValues = {};
  for (const [field, group, name, tag] of COPIES) {
    const text = texts[field];
    if (text === undefined) continue;
    // The keywords as the import would take them from this tag alone.
    const alone = metadataFromTags({
      ...found,
      exif: {},
      iptc: {},
      xmp: {},
      [group]: { [name]: found[group][name] },
    });
    if (!isCopy(alone[field], shown[field])) continue;
    const value = toValue(Array.isArray(text) ? text.join(';') : text).trim();
    tags[tag] = name.startsWith('XP') ? toSurrogateEntities(value) : value;
  }
  return tags;
}

type Text = ImageMetadata['creator'] | string[];

function isCopy(text: Text, shown: Text): boolean {
  const [copy, whole] = [inOneLine(String(text ?? '')), inOneLine(String(shown ?? ''))];
  return copy !== '' && (whole.startsWith(copy) || isPoorCopy(copy, whole));
}
