/*
 * What can be said of a JPEG's metadata without ExifTool, whose look takes as long as a whole write. Where there is any
 * doubt, the answer is no, and ExifTool is asked.
 */
import { isUtf8 } from 'node:buffer';
import { isMetadata, type JpegParts } from './jpeg-parts';

const PHOTOSHOP = Buffer.from('Photoshop 3.0\0');
const APP13 = 0xed;
const HEAD_BYTES = 4;
const IPTC_RESOURCE = 0x0404;
const DATASET = 0x1c;

/** Entries of EXIF that hold IPTC: the tag and its type, in either order of bytes. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are the bytes of the format
const IPTC_IN_EXIF = /\x83\xbb\0[\x01-\x0d]|\xbb\x83[\x01-\x0d]\0/;

/** Whether each of its IPTC texts is UTF-8, as plain letters are. */
export function hasOnlyUtf8Iptc({ segments, trailerBytes }: JpegParts): boolean {
  const metadata = segments.filter(isMetadata);
  if (trailerBytes > 0) return false;
  if (metadata.some((segment) => IPTC_IN_EXIF.test(segment.toString('latin1')))) return false;
  const blocks = metadata.filter((segment) => segment[1] === APP13).map((all) => all.subarray(HEAD_BYTES));
  if (!blocks.every((block) => block.subarray(0, PHOTOSHOP.length).equals(PHOTOSHOP))) return false;
  const resources = Buffer.concat(blocks.map((block) => block.subarray(PHOTOSHOP.length)));
  for (let at = 0; at < resources.length; ) {
    if (resources.length < at + 12 || resources.toString('latin1', at, at + 4) !== '8BIM') return false;
    // The name, with its length before it, is padded to an even number of bytes, and so is the content.
    const sizeAt = at + 6 + evenUp(1 + resources[at + 6]!);
    if (resources.length < sizeAt + 4) return false;
    const [start, size] = [sizeAt + 4, resources.readUInt32BE(sizeAt)];
    const isIptc = resources.readUInt16BE(at + 4) === IPTC_RESOURCE;
    if (isIptc && !areTextsUtf8(resources.subarray(start, start + size))) return false;
    at = start + evenUp(size);
  }
  return true;
}

function areTextsUtf8(iptc: Buffer): boolean {
  for (let at = 0; at < iptc.length; ) {
    if (iptc[at] !== DATASET) return iptc.subarray(at).every((byte) => byte === 0);
    if (iptc.length < at + 5) return false;
    const length = iptc.readUInt16BE(at + 3);
    const end = at + 5 + length;
    // Longer ones have a length of another form.
    if (length > 0x7fff || end > iptc.length || !isUtf8(iptc.subarray(at + 5, end))) return false;
    at = end;
  }
  return true;
}

function evenUp(length: number): number {
  return length + (length % 2);
}

/** The kinds of segment of which it is known where their dates stand. */
const KNOWN_SEGMENT =
  /^\xff(\xe0..JF|\xe1..(Exif\0|http:\/\/ns\.adobe\.com\/)|\xe2..ICC_PROFILE|\xed..Photoshop 3|\xee..Adobe|\xfe)/s;
/** EXIF's own date, the notes that only a maker can read, the date of IPTC, and those of XMP. */
const DATE =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are the bytes of the format
  /\x90[\x03\x04]\0\x02|[\x03\x04]\x90\x02\0|\x92\x7c\0[\x01-\x0d]|\x7c\x92[\x01-\x0d]\0|\x1c\x02\x37|creat\w{0,20}date|date(creat|timeorig)/i;

/** Whether it certainly does not say when it was taken. */
export function isUndated({ segments, trailerBytes }: JpegParts): boolean {
  if (trailerBytes > 0) return false;
  return segments.filter(isMetadata).every((segment) => {
    const bytes = segment.toString('latin1');
    // XMP may be in UTF-16.
    return KNOWN_SEGMENT.test(bytes) && !DATE.test(bytes) && !DATE.test(bytes.replaceAll('\0', ''));
  });
}
