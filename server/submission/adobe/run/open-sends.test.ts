import { afterEach, beforeEach, expect, it } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { updateFilePathInDb } from '../../../services/library/records/rekey-file';
import { clearStatus, setStatus } from '../../../services/status-controller';
import { closeDatabase } from '../../../services/storage/database';
import { emptySummary } from '../../core/run-voice';
import type { AdobeRun, PlannedChunk } from './context';
import { noteSends, settleEarlierSends } from './open-sends';

beforeEach(() => void openMemoryDatabase());
afterEach(closeDatabase);

async function going(...names: string[]) {
  const { signal } = new AbortController();
  const run = { agency: 'adobe', folder: '/p', emit() {}, signal, summary: emptySummary(), session: {} };
  const metas = names.map((file) => ({ file, absPath: `/p/${file}` }));
  const plan = [{ contentType: 'none', metas }] as PlannedChunk[];
  const left = await settleEarlierSends(run as unknown as AdobeRun, plan, false);
  return left?.flatMap((chunk) => chunk.metas.map(({ file }) => file));
}

it('holds back a file that was sent without an id, until its status is cleared', async () => {
  noteSends([{ name: 'sent.jpg', path: '/p/sent.jpg' }]);
  setStatus('adobe', ['/p/older.jpg'], 'uploaded');
  expect(await going('sent.jpg', 'older.jpg')).toEqual(['older.jpg']);
  clearStatus('adobe', ['/p/sent.jpg']);
  expect(await going('sent.jpg', 'older.jpg')).toEqual(['sent.jpg', 'older.jpg']);
});

it('still holds it back when it was renamed, and another was sent under its old name', async () => {
  noteSends([{ name: 'a.jpg', path: '/p/a.jpg' }]);
  updateFilePathInDb('/p/a.jpg', '/p/b.jpg');
  noteSends([{ name: 'a.jpg', path: '/p/a.jpg' }]);
  expect(await going('a.jpg', 'b.jpg')).toEqual([]);
});
