import { mkdirSync, mkdtempSync, renameSync, rmdirSync, rmSync, utimesSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it, onTestFinished, vi } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { serveRoutes } from '../../../tests/serve-routes';
import { registerFiles } from '../../services/library/watch/backfill';
import { readMetadata } from '../../services/metadata/embedded/embedded-import';
import { scanSubfolders } from '../../services/sources/scanner';
import { folderRoutes } from './folders';

vi.mock('../../services/library/watch/backfill', { spy: true });
vi.mock('../../services/sources/scanner', { spy: true });
const { ask } = serveRoutes(folderRoutes);

it.each([
  ['EPERM', [503, { error: { code: 'folders.sourceUnavailable', state: 'denied', root: homedir() } }]],
  ['EIO', [500, { error: { code: 'folders.scanFailed' } }]],
])('a folder that is there and fails with %s', async (code, answer) => {
  openMemoryDatabase();
  vi.mocked(scanSubfolders).mockRejectedValue(Object.assign(new Error(code), { code }));
  const path = `/api/folders?only=folders&path=${encodeURIComponent(homedir())}`;
  expect(await ask('GET', path)).toMatchObject(answer);
});

it('a known photo shows what another program has written into it while nobody watched', async () => {
  openMemoryDatabase();
  const folder = mkdtempSync(join(tmpdir(), 'folders-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const photo = join(folder, 'a.jpg');
  const write = (tags: Record<string, string>) =>
    sharp({ create: { width: 8, height: 8, channels: 3, background: '#246' } })
      .withExif({ IFD0: tags })
      .toFile(photo);
  await write({ Software: 'Camera' });
  await readMetadata(photo);
  await write({ ImageDescription: 'Boats lie in the harbour at low tide, seen from the old pier' });
  utimesSync(photo, new Date(), new Date(Date.now() + 5000));

  const shown = async () => {
    const [, { files }] = (await ask('GET', `/api/folders?path=${encodeURIComponent(folder)}`)) as [
      number,
      { files: { description: string }[] },
    ];
    return files[0]?.description;
  };
  // Its drive, which was mounted by hand, drops out while it is read.
  const away = `${folder}-away`;
  vi.mocked(registerFiles).mockImplementationOnce(async () => {
    renameSync(folder, away);
    mkdirSync(folder);
  });
  expect(await shown()).toBe('');
  expect(await shown()).toBeUndefined();
  rmdirSync(folder);
  renameSync(away, folder);
  await vi.waitFor(async () => expect(await shown()).toMatch(/^Boats lie/));
});
