/*
 * Runs the submission records through their whole life against a small fake server: open the
 * dialog, check how files are grouped into batches, delete both batches one after the other, and
 * see everything vanish. The list of rows is shared by the two routes, so a deletion shows up in
 * the next fetch.
 */
import { render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { serve } from '../../../../tests/page/serve';
import { inPage } from '../../../../tests/page/test-page';
import { SubmissionRecords } from './SubmissionRecords';

// Removes stubbed globals so that they do not leak into another test.
afterEach(() => vi.unstubAllGlobals());

it('shows the batches that were left unfinished, and goes with the last of them', async () => {
  const file = (batch_id: string, folder: string, status: string) => {
    return { batch_id, platform: 'adobe', folder, status, created_at: '2024-05-06 07:08:09' };
  };
  // The rows of batch new are split by one of old, so the grouping cannot rely on neighbours.
  let rows = [
    file('new', '/p/Sea', 'sftp_uploaded'),
    file('old', '/p/Hills', 'failed'),
    file('new', '/p/Sea', 'failed'),
    file('new', '/p/Sea', 'sftp_uploaded'),
  ];
  serve({
    'GET /api/microstock/queue': () => ({ rows, total: rows.length }),
    'POST /api/microstock/queue/delete-batch': ({ batchIds }) => {
      // Reassigns the variable that the queue route reads on each call.
      rows = rows.filter(({ batch_id }) => !(batchIds as string[]).includes(batch_id));
      return {};
    },
  });
  const user = userEvent.setup();
  render(<SubmissionRecords />, inPage());
  await user.click(await screen.findByRole('button', { name: 'Submission Records' }));
  // Queried afresh on every call, since rows vanish; the leading /p leaves out the checkbox that
  // selects all.
  const batches = () => screen.getAllByRole('checkbox', { name: /^\/p/ });
  expect(batches().map((box) => box.closest('label')?.textContent)).toEqual([
    expect.stringMatching(
      /^\/p\/Sea.*Adobe Stock.*2024-05-0\d \d\d:\d\d.*3 files.*sftp_uploaded: 2.*failed: 1$/,
    ),
    expect.stringMatching(/^\/p\/Hills.*1 file.*failed: 1$/),
  ]);

  // The batch holds three files, and the button counts files, not batches.
  await user.click(batches()[0]!);
  await user.click(screen.getByRole('button', { name: 'Delete 3 records' }));
  await waitFor(() => expect(batches()).toHaveLength(1));
  await user.click(batches()[0]!);
  await user.click(screen.getByRole('button', { name: 'Delete 1 records' }));
  await waitFor(() => expect(document.body.textContent).toBe(''));
});
