/* What of a JPEG is picture, and what is metadata. ExifTool knows too, but takes as long to tell as for a whole write. */
import { createHash, type Hash } from 'node:crypto';
import { type FileHandle, open } from 'node:fs/promises';
import { windowOver } from './metadata-blocks';

export interface JpegParts {
  /** A hash that stays the same as long as the picture does. */
  picture: string;
  /** The segments with all that is no picture, marks included. */
  metadata: Buffer[];
  /** Something follows the picture. It may be metadata again, or another picture. */
  hasTrailer: boolean;
}

const START_OF_IMAGE = 0xffd8;
const START_OF_SCAN = 0xffda;
const END_OF_IMAGE = Buffer.from([0xff, 0xd9]);
const COMMENT = 0xfffe;
const CHUNK_BYTES = 256 * 1024;

/** Null for other kinds of file, and for a JPEG with anything odd between its segments. */
export async function readJpegParts(filePath: string): Promise<JpegParts | null> {
  const file = await open(filePath);
  try {
    const read = windowOver(file);
    const start = await read(0, 2);
    if (start.length < 2 || start.readUInt16BE(0) !== START_OF_IMAGE) return null;
    const hash = createHash('sha1');
    const metadata: Buffer[] = [];
    for (let position = 2; ; ) {
      const head = await read(position, 4);
      if (head.length < 4) return null;
      const marker = head.readUInt16BE(0);
      if (marker === START_OF_SCAN) {
        const end = await hashToEndOfImage(file, position, hash);
        return { picture: hash.digest('hex'), metadata, hasTrailer: (await read(end, 1)).length > 0 };
      }
      const hasLength = (marker >= 0xffc0 && marker <= 0xffcf) || (marker >= 0xffdb && marker <= COMMENT);
      if (!hasLength) return null;
      const length = 2 + head.readUInt16BE(2);
      const segment = await read(position, length);
      if ((marker >= 0xffe0 && marker <= 0xffef) || marker === COMMENT) metadata.push(segment);
      else hash.update(segment);
      position += length;
    }
  } finally {
    await file.close();
  }
}

/** Gives the position behind the end mark. */
async function hashToEndOfImage(file: FileHandle, start: number, hash: Hash): Promise<number> {
  const buffer = Buffer.allocUnsafe(CHUNK_BYTES);
  for (let position = start; ; ) {
    const { bytesRead } = await file.read(buffer, 0, CHUNK_BYTES, position);
    const chunk = buffer.subarray(0, bytesRead);
    const end = chunk.indexOf(END_OF_IMAGE);
    if (end >= 0) {
      hash.update(chunk.subarray(0, end));
      return position + end + END_OF_IMAGE.length;
    }
    if (bytesRead <= 1) {
      // Not the same as a picture that is whole.
      hash.update(chunk).update('cut off');
      return position + bytesRead;
    }
    // The last byte is read again: it may be the first of the mark.
    hash.update(chunk.subarray(0, -1));
    position += bytesRead - 1;
  }
}
