import { expect, it, onTestFinished } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { updateFilePathInDb } from '../../../services/library/records/rekey-file';
import { closeDatabase } from '../../../services/storage/database';
import { followingMoves } from '../../../services/storage/moved-files';
import { emptySummary } from '../../core/run-voice';
import { noteClick } from '../sent-notes';
import type { Chunk } from './run-state';
import { type SendingRun, sendChunk } from './send-chunk';

it('sends no file again that was taken before a kill, when its name changes letter case in the sign-in', async () => {
  openMemoryDatabase();
  onTestFinished(closeDatabase);
  const rows = [{ filename: 'A.JPG', absPath: '/p/A.JPG', keywords: [], categories: [] }];
  const chunk = { mediaType: 'photo', rows, labelPrefix: '' } as unknown as Chunk;
  noteClick(chunk, ['A.JPG'], '2026-01-01T00:00:00Z');

  const gate = {
    beforeUpload: async () => {
      updateFilePathInDb('/p/A.JPG', '/p/A.jpg');
      return { ok: true };
    },
    readOutcome: async () => ({ kind: 'ok', resolved: new Map([['A.JPG', { mediaId: '7' }]]), reads: 1 }),
    readAwaiting: async () => ({ complete: true, records: [], serverOffsetMs: null, pages: 1 }),
  };
  const run = {
    agency: 'shutterstock',
    folder: '/p',
    emit() {},
    signal: new AbortController().signal,
    summary: emptySummary(),
    gate,
    ftps: { host: '127.0.0.1', port: 1 },
    takenEarlier: new Set(),
    sameNames: { lastWhole: {}, hasLoggedFields: false },
    idsAskedFor: new Set(),
  };
  const sent = followingMoves('shutterstock', () => sendChunk(run as unknown as SendingRun, chunk, 0));
  expect(await sent).toBe('all-refused');
});
