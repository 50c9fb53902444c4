import { expect, it, onTestFinished } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { serveRoutes } from '../../../tests/serve-routes';
import { insertSubmissionHistory } from '../../services/schedule/submission-history';
import { closeDatabase } from '../../services/storage/database';
import {
  followingMoves,
  placeOfDeleted,
  rememberDeletion,
  rememberMove,
} from '../../services/storage/moved-files';
import { heldFields, recordChunk, refusedFields } from '../../submission/core/chunk-record';
import { historyRoutes } from './history';

const { ask } = serveRoutes(historyRoutes);
const HISTORY = '/api/microstock/history';

it("lists and deletes one agency's rows only", async () => {
  openMemoryDatabase();
  onTestFinished(closeDatabase);
  for (const agency of ['adobe', 'adobe', 'getty'] as const) {
    const row = { batch_type: 'none', started_at: new Date().toISOString(), ...heldFields(['/w/a.jpg']) };
    recordChunk({ agency, folder: '/w' }, row);
  }
  expect(await ask('GET', HISTORY)).toEqual([400, { error: 'Missing agency' }]);
  expect(await ask('DELETE', HISTORY)).toEqual([400, { error: 'Missing agency' }]);
  expect(await ask('DELETE', `${HISTORY}/abc`)).toEqual([400, { error: 'Invalid id' }]);
  expect(await ask('DELETE', `${HISTORY}/99`)).toEqual([200, { deleted: false }]);
  expect(await ask('DELETE', `${HISTORY}/1`)).toEqual([200, { deleted: true }]);
  expect(await ask('DELETE', `${HISTORY}?agency=adobe`)).toEqual([200, { cleared: 1 }]);
  expect(await ask('GET', `${HISTORY}?agency=getty`)).toMatchObject([
    200,
    [{ skipped: 1, deferred_files: '["/w/a.jpg"]' }],
  ]);
});

it('lists the sizes of the logs in their place, and hands out one log', async () => {
  openMemoryDatabase();
  onTestFinished(closeDatabase);
  const [started_at, completed_at] = ['2026-08-15T10:00:00.000Z', '2026-08-15T11:00:00.000Z'];
  const counts = { file_count: 1, submitted: 1, failed: 0, skipped: 0 };
  for (const log of ['begun é', undefined]) {
    const row = { agency: 'adobe', batch_type: 'none', folder: '/w', started_at, completed_at, ...counts };
    insertSubmissionHistory({ ...row, log });
  }
  const [, whole] = (await ask('GET', `${HISTORY}?agency=adobe`)) as [number, object[]];
  const heads = whole.map((each, at) => {
    const { log, ...head } = each as { log: string | null };
    expect(log).toBe([null, 'begun é'][at]);
    return { ...head, log_size: [null, 8][at] };
  });
  expect(await ask('GET', `${HISTORY}?agency=adobe&logs=sizes`)).toEqual([200, heads]);
  expect(await ask('GET', `${HISTORY}/1/log`)).toEqual([200, { log: 'begun é' }]);
  expect(await ask('GET', `${HISTORY}/2/log`)).toEqual([200, { log: null }]);
});

it.each([
  ['renamed', () => rememberMove('/w/a.jpg', '/w/b.jpg'), '/w/b.jpg', '/w'],
  ['moved with its folder', () => rememberMove('/w', '/v'), '/v/a.jpg', '/v'],
  ['deleted', () => rememberDeletion('/w/a.jpg'), placeOfDeleted('/w/a.jpg'), '/w'],
])('never offers the next file of its name for one %s in the run', async (_, leave, place, folder) => {
  openMemoryDatabase();
  onTestFinished(closeDatabase);
  await followingMoves('getty', async () => {
    leave();
    const refused = refusedFields([{ absPath: '/w/a.jpg', kind: 'upload-failed' }]);
    const row = { batch_type: 'none', started_at: new Date().toISOString(), ...refused };
    recordChunk({ agency: 'getty', folder: '/w' }, row);
  });
  expect(await ask('GET', `${HISTORY}?agency=getty`)).toMatchObject([
    200,
    [
      {
        folder,
        failed_files: JSON.stringify([place]),
        failure_reasons: JSON.stringify({ [place]: { kind: 'upload-failed' } }),
      },
    ],
  ]);
});
