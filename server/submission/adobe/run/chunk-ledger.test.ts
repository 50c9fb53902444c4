import { afterEach, beforeEach, expect, it } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { updateFilePathInDb } from '../../../services/library/records/rekey-file';
import { getHistoryByAgency } from '../../../services/schedule/submission-history';
import { adobeStoreRead, setStatus } from '../../../services/status-controller';
import { closeDatabase } from '../../../services/storage/database';
import { followingMoves } from '../../../services/storage/moved-files';
import { emptySummary } from '../../core/run-voice';
import { emptyBatchResult } from '../portal/batch-result';
import { openLedger } from './chunk-ledger';
import type { AdobeRun, Chunk } from './context';

beforeEach(() => void openMemoryDatabase());
afterEach(closeDatabase);

it('takes the mark off a lost file that was renamed during the run, and leaves that of its successor', () =>
  followingMoves('adobe', async () => {
    setStatus('adobe', ['/p/a.jpg'], 'uploaded');
    updateFilePathInDb('/p/a.jpg', '/p/b.jpg');
    setStatus('adobe', ['/p/a.jpg'], 'uploaded');
    const run = { folder: '/p', emit() {}, submittedBefore: new Set() } as unknown as AdobeRun;
    const chunk = { metas: [{ file: 'a.jpg', absPath: '/p/a.jpg' }] } as Chunk;
    openLedger(run, chunk, new Map()).onFailed(['a.jpg'], 'Silently lost by Adobe — reset to new');
    expect([...adobeStoreRead.getStatusForFolder('/p').keys()]).toEqual(['/p/a.jpg']);
  }));

function ledgerOf(dryRun: boolean) {
  const summary = emptySummary();
  const run = {
    ...{ agency: 'adobe', folder: '/p', dryRun, summary, submittedBefore: new Set() },
    ...{ signal: new AbortController().signal, grace: { hold() {}, release() {} }, emit() {} },
  } as unknown as AdobeRun;
  const metas = ['a.jpg', 'b.jpg'].map((file) => ({ file, absPath: `/p/${file}` }));
  const chunk = { metas, startedAt: new Date().toJSON(), contentType: 'none' } as unknown as Chunk;
  return { ledger: openLedger(run, chunk, new Map()), summary };
}

it('never counts as in review what was only uploaded, also when the rest of its chunk has failed', async () => {
  const { ledger } = ledgerOf(true);
  ledger.onSubmitted({ filenames: ['a.jpg'], fileIdMap: new Map(), imagesSubmitted: 1 });
  await ledger.close({ ...emptyBatchResult(), imagesSubmitted: 1, error: 'Content type not verified' });
  expect(getHistoryByAgency('adobe')).toMatchObject([
    { submitted: 1, failed: 1, error: 'Uploaded but not submitted' },
  ]);
});

it.each([
  ['that is still open', [], expect.stringMatching(/may be in review: .* still wait there .* delete them/)],
  ['whose copy the run has deleted since', ['a.jpg'], undefined],
])('a sent file %s is named only while it may be in review', async (_, settledNames, advice) => {
  const { ledger, summary } = ledgerOf(false);
  ledger.onSending(new Map([['a.jpg', '1']]));
  await ledger.close({ ...emptyBatchResult(), error: 'The page broke', settledNames });
  expect(summary.advice).toEqual(advice);
});
