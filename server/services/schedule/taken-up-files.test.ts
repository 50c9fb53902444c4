import { afterEach, beforeEach, expect, it } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { commitBatch } from '../status-controller';
import { closeDatabase } from '../storage/database';
import { getHistoryByAgency, insertSubmissionHistory, type NewHistoryRecord } from './submission-history';
import { dropTakenUpFiles } from './taken-up-files';

beforeEach(() => void openMemoryDatabase());
afterEach(closeDatabase);

function insert(row: Partial<NewHistoryRecord>): number {
  const at = new Date().toISOString();
  const counts = { file_count: 0, submitted: 0, failed: 0, skipped: 0 };
  const common = { agency: 'adobe', batch_type: 'none', folder: '/p', started_at: at, completed_at: at };
  return insertSubmissionHistory({ ...common, ...counts, ...row });
}

it('keeps what a record tells of the files that no later run has taken up', () => {
  const kind = 'upload-failed' as const;
  const first = insert({
    file_count: 54,
    submitted: 49,
    failed: 4,
    skipped: 1,
    error: 'Some failed',
    failed_files: ['/p/sent.jpg', 'again.jpg', '/p/left.jpg', '/q/again.jpg'],
    deferred_files: ['/p/held.jpg'],
    failure_reasons: { '/p/sent.jpg': { kind }, '/p/left.jpg': { kind } },
  });
  const second = insert({ file_count: 1, failed: 1, failed_files: ['/p/sent.jpg'] });
  const unnamed = insert({ file_count: 2, failed: 2 });
  commitBatch({ agency: 'adobe', filePaths: ['/p/sent.jpg'], status: 'submitted', fileIdEntries: [] });
  const later = insert({ file_count: 1, failed: 1, failed_files: ['/p/again.jpg'] });

  dropTakenUpFiles([first, second, unnamed], ['/p/held.jpg']);
  expect(getHistoryByAgency('adobe').map(({ id }) => id)).toEqual([later, unnamed, first]);
  expect(getHistoryByAgency('adobe').at(-1)).toMatchObject({
    file_count: 51,
    submitted: 49,
    failed: 2,
    skipped: 0,
    error: 'Some failed',
    failed_files: '["/p/left.jpg","/q/again.jpg"]',
    deferred_files: null,
    failure_reasons: '{"/p/left.jpg":{"kind":"upload-failed"}}',
  });
});

it('does not turn into submitted what a record tells to be uploaded only', () => {
  const error = 'Uploaded but not submitted';
  const id = insert({ file_count: 3, submitted: 2, failed: 1, error, failed_files: ['/p/a.jpg'] });
  dropTakenUpFiles([id], ['/p/a.jpg']);
  expect(getHistoryByAgency('adobe')).toMatchObject([{ submitted: 2, failed: 0, error }]);
});
