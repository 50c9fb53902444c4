import { copyFileSync, mkdtempSync, readdirSync, rmSync, statSync, symlinkSync, truncateSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import sharp from 'sharp';
import { afterAll, expect, it, vi } from 'vitest';
import { getExifTool, shutdownExifTool } from '../../../media/exiftool-client';
import { readTags } from '../embedded-import';
import { makeTextDrafts } from './grouped-drafts';

const folder = mkdtempSync(join(tmpdir(), "corvalo-100%d %f's-"));
const at = (name: string) => join(folder, name);

afterAll(async () => {
  await shutdownExifTool();
  rmSync(folder, { recursive: true, force: true });
});

const titleIn = async (path: string) => (await readTags(path)).xmp.title;

it('writes files with the same texts together, and each that fails by itself', async () => {
  const picture = () => sharp({ create: { width: 8, height: 8, channels: 3, background: '#246' } });
  await picture().jpeg().toFile(at('a.jpg'));
  await picture().png().toFile(at('misnamed.jpg'));
  for (const name of ['%e %f.JPG', 'c.jpg', 'other.jpg']) copyFileSync(at('a.jpg'), at(name));
  const write = vi.spyOn(getExifTool(), 'write');
  const wishOf = (name: string, title = 'Same') => ({ filePath: at(name), texts: { title } });

  const together = ['a.jpg', '%e %f.JPG', 'c.jpg'];
  const drafts = await Promise.all(
    makeTextDrafts([...together.map((name) => wishOf(name)), wishOf('other.jpg', 'Another')]),
  );
  expect(write).toHaveBeenCalledTimes(2);
  expect(await Promise.all(drafts.map(({ path }) => titleIn(path)))).toEqual([
    'Same',
    'Same',
    'Same',
    'Another',
  ]);
  expect(drafts.map(({ place }) => basename(place))).toEqual([...together, 'other.jpg']);
  expect(drafts[1]!.result).toMatchObject({ size: statSync(drafts[1]!.path).size });
  for (const { path } of drafts) rmSync(path);

  truncateSync(at('c.jpg'), 40);
  const outcomes = await Promise.allSettled(
    makeTextDrafts(['a.jpg', 'misnamed.jpg', 'gone.jpg', 'c.jpg'].map((name) => wishOf(name, 'New'))),
  );
  expect(
    outcomes.map((outcome) => (outcome.status === 'rejected' ? String(outcome.reason) : 'done')),
  ).toEqual([
    'done',
    expect.stringContaining('Not a valid JPG'),
    expect.stringContaining('no such file'),
    expect.stringContaining('Error'),
  ]);
  expect(readdirSync(folder).filter((name) => /^\.\w{8}-/.test(name))).toHaveLength(1);
});

it('keeps the umlauts of a photo that gets the same texts as others', async () => {
  copyFileSync(at('a.jpg'), at('latin.jpg'));
  const tags: Record<string, string> = { 'IPTC:City': 'München' };
  await getExifTool().write(at('latin.jpg'), tags, ['-overwrite_original']);
  const wishes = ['a.jpg', 'latin.jpg'].map((name) => ({ filePath: at(name), texts: { title: '香港' } }));
  const drafts = await Promise.all(makeTextDrafts(wishes));
  expect(await getExifTool().read(drafts[1]!.path, ['-G0'])).toMatchObject(tags);
});

it('writes files whose names allow no common draft', async () => {
  const [discount, long] = ['50%discount.jpg', `${'廟'.repeat(80)}.jpg`];
  for (const name of [discount, long]) copyFileSync(at('a.jpg'), at(name));
  // Windows lets hardly anybody make one.
  const links = process.platform === 'win32' ? [] : ['link.jpg', 'other link.jpg'];
  for (const name of links) symlinkSync(at('other.jpg'), at(name));
  const alone = makeTextDrafts([{ filePath: at(discount), texts: { title: 'Alone' } }]);
  const names = ['a.jpg', long, ...links];
  const together = makeTextDrafts(names.map((name) => ({ filePath: at(name), texts: { title: 'All' } })));
  const drafts = await Promise.all([...alone, ...together]);
  expect(new Set(drafts.map(({ path }) => path)).size).toBe(1 + names.length);
  expect(await Promise.all(drafts.map(({ path }) => titleIn(path)))).toEqual([
    'Alone',
    ...names.map(() => 'All'),
  ]);
});
