import { afterEach, beforeEach, expect, it } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { clearStatus, setStatus } from '../../../services/status-controller';
import { closeDatabase } from '../../../services/storage/database';
import { emptySummary } from '../../core/run-voice';
import type { AdobeRun, PlannedChunk } from './context';
import { noteSends, settleEarlierSends } from './open-sends';

beforeEach(() => void openMemoryDatabase());
afterEach(closeDatabase);

it('holds back a file that was sent without an id, until its status is cleared', async () => {
  const { signal } = new AbortController();
  const run = { agency: 'adobe', folder: '/p', emit() {}, signal, summary: emptySummary(), session: {} };
  const metas = ['sent.jpg', 'older.jpg'].map((file) => ({ file, absPath: `/p/${file}` }));
  const going = async () => {
    const plan = [{ contentType: 'none', metas }] as PlannedChunk[];
    const left = await settleEarlierSends(run as unknown as AdobeRun, plan, false);
    return left?.flatMap((chunk) => chunk.metas.map(({ file }) => file));
  };
  noteSends([{ name: 'sent.jpg', path: '/p/sent.jpg' }]);
  setStatus('adobe', ['/p/older.jpg'], 'uploaded');
  expect(await going()).toEqual(['older.jpg']);
  clearStatus('adobe', ['/p/sent.jpg']);
  expect(await going()).toEqual(['sent.jpg', 'older.jpg']);
});
