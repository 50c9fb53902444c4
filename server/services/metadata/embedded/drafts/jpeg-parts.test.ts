import { mkdtempSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { readJpegParts } from './jpeg-parts';

const file = join(mkdtempSync(join(homedir(), 'parts-')), 'photo.jpg');

async function hashOf(comment: string, scan: string, tail: string): Promise<string | undefined> {
  const head = `\xff\xd8\xff\xfe\0${String.fromCharCode(comment.length + 2)}${comment}`;
  writeFileSync(file, `${head}\xff\xda${scan}${tail}`, 'latin1');
  return (await readJpegParts(file))?.picture;
}

// Around the length at which the end mark is cut in two by a read.
it.each([10, 262_140, 262_141, 262_142, 600_000])(
  'hashes all %i bytes of a scan, and no texts',
  async (size) => {
    const scan = 'a'.repeat(size);
    const hash = await hashOf('', scan, '\xff\xd9');
    // A segment may hold a thumbnail, which has marks of its own.
    expect(await hashOf('\xff\xda thumbnail \xff\xd9', scan, '\xff\xd9 trailer')).toBe(hash);
    const changed = `${scan.slice(1)}b`;
    expect(await hashOf('', changed, '\xff\xd9')).not.toBe(hash);
    expect(await hashOf('', changed, '')).not.toBe(await hashOf('', scan, ''));
  },
);
