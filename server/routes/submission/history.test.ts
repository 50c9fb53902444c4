import { expect, it, onTestFinished } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { serveRoutes } from '../../../tests/serve-routes';
import { closeDatabase } from '../../services/storage/database';
import { heldFields, recordChunk } from '../../submission/core/chunk-record';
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
