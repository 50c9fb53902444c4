import { copyFileSync, mkdtempSync, readdirSync, rmSync, statSync, truncateSync } from 'node:fs';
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
