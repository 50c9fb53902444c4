import { homedir } from 'node:os';
import { expect, it, vi } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { serveRoutes } from '../../../tests/serve-routes';
import { scanSubfolders } from '../../services/sources/scanner';
import { folderRoutes } from './folders';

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
