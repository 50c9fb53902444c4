import { mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Router from '@koa/router';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { serveRoutes } from '../../../tests/serve-routes';
import { sleep } from '../../lib/waits';
import { drainFileChanges, queueFileAdd } from '../../services/library/watch/file-changes';
import type * as pictureMark from '../../services/metadata/embedded/picture-mark';
import { readPictureMark } from '../../services/metadata/embedded/picture-mark';
import { numbersAt } from '../../services/metadata/metadata-index';
import { addWorkspace, invalidateSourceRoots } from '../../services/sources/workspaces';
import { guardChosenFiles } from './chosen-files';

vi.mock('../../services/metadata/embedded/picture-mark', { spy: true });

const deleted = vi.fn();
const routes = new Router();
routes.use(guardChosenFiles);
routes.post('/api/files/delete', (ctx) => {
  deleted();
  ctx.body = {};
});
const { ask } = serveRoutes(routes);

test('a new clip on a slow share is not deleted in place of the one that was chosen', async () => {
  openMemoryDatabase();
  const folder = mkdtempSync(join(tmpdir(), 'chosen-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  addWorkspace(folder);
  invalidateSourceRoots();
  const [first, second] = ['1.mp4', '2.mp4'].map((name) => join(folder, name)) as [string, string];
  for (const path of [first, second]) {
    writeFileSync(path, `the clip at ${path}`);
    queueFileAdd(path);
  }
  await drainFileChanges();
  const numbers = { [first]: numbersAt([first])[0] };

  renameSync(first, second);
  writeFileSync(first, 'a new clip');
  for (const path of [first, second]) queueFileAdd(path);
  const { readPictureMark: read } = await vi.importActual<typeof pictureMark>(
    '../../services/metadata/embedded/picture-mark',
  );
  vi.mocked(readPictureMark).mockImplementation(async (path, ...asked) => {
    if (path === second) await sleep(2500);
    return read(path, ...asked);
  });
  expect(await ask('POST', '/api/files/delete', { files: [first], numbers })).toMatchObject([409, {}]);
  expect(deleted).not.toHaveBeenCalled();
});
