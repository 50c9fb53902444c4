import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { closeDatabase } from '../../storage/database';
import { readPictureMark } from './picture-mark';

function box(type: string, content = ''): Buffer {
  const head = Buffer.alloc(8);
  head.writeUInt32BE(8 + content.length);
  head.write(type, 4);
  return Buffer.concat([head, Buffer.from(content)]);
}

const BLACK = 'black'.repeat(20);
const film = (letter: string) => letter.repeat(5000);

test.each([
  { what: 'in one piece', clip: (film: string) => [box('mdat', film)], isFreeOfTexts: true },
  {
    what: 'behind an empty part',
    clip: (film: string) => [box('mdat'), box('mdat', film)],
    isFreeOfTexts: true,
  },
  {
    what: 'in fragments that begin black',
    clip: (film: string) => [box('moof'), box('mdat', BLACK), box('moof'), box('mdat', film)],
    isFreeOfTexts: false,
  },
])('tells clips apart whose film lies $what', async ({ clip, isFreeOfTexts }) => {
  openMemoryDatabase();
  const folder = mkdtempSync(join(tmpdir(), 'corvalo-mark-'));
  onTestFinished(() => {
    closeDatabase();
    rmSync(folder, { recursive: true });
  });
  const markOf = (letter: string, text = '') => {
    const path = join(folder, 'clip.mp4');
    writeFileSync(path, Buffer.concat([box('ftyp', 'isom'), box('moov', text), ...clip(film(letter))]));
    return readPictureMark(path);
  };

  const mark = await markOf('a');

  expect(mark).toBeDefined();
  expect(await markOf('b')).not.toBe(mark);
  expect((await markOf('a', 'A title')) === mark).toBe(isFreeOfTexts);
});
