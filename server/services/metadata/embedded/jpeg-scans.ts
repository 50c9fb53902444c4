/* The picture data of a JPEG. ExifTool can hash it too, but takes three times as long for that as for a whole write. */
import { createHash } from 'node:crypto';
import { type FileHandle, open } from 'node:fs/promises';

const START_OF_IMAGE = 0xffd8;
const START_OF_SCAN = 0xffda;
const END_OF_IMAGE = Buffer.from([0xff, 0xd9]);
const CHUNK_BYTES = 256 * 1024;

/**
 * Of all from the first scan to the end of the picture; what follows that may be metadata again. Null for other kinds
 * of file, and for a JPEG with anything odd between its segments.
 */
export async function hashJpegScans(filePath: string): Promise<string | null> {
  const file = await open(filePath);
  try {
    const start = await findFirstScan(file);
    return start === null ? null : await hashToEndOfImage(file, start);
  } finally {
    await file.close();
  }
}

async function findFirstScan(file: FileHandle): Promise<number | null> {
  const head = Buffer.alloc(4);
  await file.read(head, 0, 2, 0);
  if (head.readUInt16BE(0) !== START_OF_IMAGE) return null;
  for (let position = 2; ; position += 2 + head.readUInt16BE(2)) {
    if ((await file.read(head, 0, 4, position)).bytesRead < 4) return null;
    const marker = head.readUInt16BE(0);
    if (marker === START_OF_SCAN) return position;
    const hasLength = (marker >= 0xffc0 && marker <= 0xffcf) || (marker >= 0xffdb && marker <= 0xfffe);
    if (!hasLength) return null;
  }
}

async function hashToEndOfImage(file: FileHandle, start: number): Promise<string> {
  const hash = createHash('sha1');
  const buffer = Buffer.allocUnsafe(CHUNK_BYTES);
  for (let position = start; ; ) {
    const { bytesRead } = await file.read(buffer, 0, CHUNK_BYTES, position);
    const chunk = buffer.subarray(0, bytesRead);
    const end = chunk.indexOf(END_OF_IMAGE);
    if (end >= 0) return hash.update(chunk.subarray(0, end)).digest('hex');
    if (bytesRead <= 1) return hash.update(chunk).digest('hex');
    // The last byte is read again: it may be the first of the mark.
    hash.update(chunk.subarray(0, -1));
    position += bytesRead - 1;
  }
}
