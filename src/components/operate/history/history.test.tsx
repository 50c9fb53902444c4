import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { serve } from '../../../../tests/page/serve';
import { serveEvents } from '../../../../tests/page/server-events';
import { inPage } from '../../../../tests/page/test-page';
import { useMetadataNews } from '../../../lib/files/metadata-news';
import { SubmissionHistoryView } from './SubmissionHistoryView';

afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

it("joins a run's chunks, says why files failed, and asks for the quota of the type that hit the limit", async () => {
  const at = new Date().toISOString();
  const chunk = {
    run_id: 'r',
    folder: '/p',
    started_at: at,
    completed_at: at,
    submitted: 0,
    failed: 0,
    file_count: 5,
  };
  const failed = ['/p/a.mp4', '/p/b.mp4', '/q/c.mp4', 'd.mp4', '/p/f.mp4'];
  const reasons = {
    '/p/a.mp4': { kind: 'blocked', rules: [{ rule: 'too-few-keywords', count: 3 }] },
    '/p/b.mp4': { kind: 'no-categories' },
    '/q/c.mp4': { kind: 'no-categories' },
    'd.mp4': { kind: 'from-a-later-version' },
    '/p/f.mp4': { kind: 'metadata-excluded', detail: 'submission.shutterstock.ftpsLoginRefused' },
  };
  const asked = serve({
    'GET /api/microstock/history': () => [
      {
        ...chunk,
        id: 2,
        batch_type: 'photo',
        skipped: 1,
        limit_hit: 1,
        error: 'WEEKLY_LIMIT',
        deferred_files: '["/p/e.jpg"]',
      },
      {
        ...chunk,
        id: 1,
        batch_type: 'video',
        failed: 5,
        failed_files: JSON.stringify(failed),
        failure_reasons: JSON.stringify(reasons),
      },
    ],
    'GET /api/microstock/shutter-quota': (_, { searchParams }) => ({
      nextCapacityAt: at,
      nextCapacitySlots: searchParams.get('mediaType') === 'photo' ? 12 : 99,
    }),
  });
  const actions = { onResubmit: vi.fn(), onNavigateToFile: vi.fn() };
  render(<SubmissionHistoryView agency="shutterstock" {...actions} />, { wrapper: inPage().wrapper });
  await screen.findByText(/^Next: \+12 /);
  for (const text of [
    'video+photo(10)',
    '+1 folder',
    '2 files — No category set',
    /^1 file — Only 3 keyword/,
    /^1 file — Shutterstock refused the FTPS login/,
  ]) {
    screen.getByText(text);
  }
  expect(document.body.textContent).not.toMatch(/WEEKLY_LIMIT|later-version/);

  for (const name of ['Show 5 files ▾', '✗ c.mp4', '✗ d.mp4', 'Re-Submit', 'Remove']) {
    fireEvent.click(screen.getByRole('button', { name }));
  }
  expect(actions.onNavigateToFile.mock.calls).toEqual([
    ['/q', 'c.mp4'],
    ['/p', 'd.mp4'],
  ]);
  expect(actions.onResubmit).toHaveBeenCalledWith('shutterstock', [...failed, '/p/e.jpg'], ['1', '2']);
  expect(asked.filter((name) => name.startsWith('DELETE'))).toHaveLength(2);
});

it('shows neither as submitted what a run with Auto Submit off has only uploaded, nor the code of an error', async () => {
  const at = new Date().toISOString();
  const chunk = {
    run_id: 'r',
    folder: '/p',
    batch_type: 'none',
    started_at: at,
    completed_at: at,
    failed: 0,
  };
  serve({
    'GET /api/microstock/history': () => [
      { ...chunk, id: 2, file_count: 3, submitted: 3, error: 'Uploaded but not submitted' },
      // What the agency has taken meanwhile.
      { ...chunk, id: 1, file_count: 2, submitted: 2 },
      { ...chunk, id: 3, run_id: 's', file_count: 1, failed: 1, error: 'CONTENT_TYPE_UNVERIFIED' },
    ],
  });
  render(<SubmissionHistoryView agency="adobe" />, { wrapper: inPage().wrapper });
  expect((await screen.findByText('Uploaded but not submitted')).className).toContain('text-warning');
  expect(screen.getByText('✓ 3').className).toContain('text-warning');
  expect(screen.getByText('✓ 2').className).toContain('text-success');
  screen.getByText('commercial(5)');
  screen.getByText(/only contributors with 100 downloads or more/);
});

it('draws only the runs in view, and fetches the log of a run when it is opened', async () => {
  const at = new Date().toISOString();
  const rows = Array.from({ length: 900 }, (_, id) => {
    const row = {
      id,
      folder: `/p/${id}`,
      batch_type: 'photo',
      started_at: at,
      completed_at: at,
      file_count: 1,
    };
    return { ...row, run_id: `${id - (id % 3)}`, log_size: id % 3 ? id : null };
  });
  const asked = serve({
    'GET /api/microstock/history': (_, { searchParams }) =>
      searchParams.get('logs') === 'sizes' ? rows : [],
    'GET /api/microstock/history/2/log': () => ({ log: 'begun\n✗ failed' }),
  });
  const observe = IntersectionObserver.prototype.observe;
  vi.spyOn(IntersectionObserver.prototype, 'observe').mockImplementation(function (
    this: IntersectionObserver,
    box,
  ) {
    if (!box.previousElementSibling?.previousElementSibling) observe.call(this, box);
  });
  render(<SubmissionHistoryView agency="adobe" />, { wrapper: inPage().wrapper });
  await screen.findByText('/p/0');
  expect(screen.getAllByRole('article')).toHaveLength(1);
  fireEvent.click(screen.getByRole('button', { name: 'Log' }));
  await screen.findByText('✗ failed');
  screen.getByRole('button', { name: 'Log 2' });
  expect(asked).toHaveLength(2);
});

it('no longer calls a run one of today when midnight has passed', async () => {
  vi.useFakeTimers({
    now: new Date('2026-12-31T23:59:30'),
    toFake: ['Date', 'setInterval', 'clearInterval'],
  });
  const at = new Date().toISOString();
  const run = { id: 1, folder: '/p', batch_type: 'photo', started_at: at, completed_at: at, file_count: 1 };
  serve({ 'GET /api/microstock/history': () => [run] });
  const actions = { onResubmit: vi.fn(), onNavigateToFile: vi.fn() };
  render(<SubmissionHistoryView agency="adobe" {...actions} />, { wrapper: inPage().wrapper });
  await vi.waitFor(() => screen.getByText('Today — 2026-12-31'));
  act(() => void vi.advanceTimersByTime(60_000));
  screen.getByText('2026-12-31');
});

it('shows a deleted file where it was', async () => {
  const at = new Date().toISOString();
  const chunk = { folder: 'C:\\p', started_at: at, completed_at: at, run_id: 'r', batch_type: 'photo' };
  const files = ['C:\\.deleted-7\\p\\2.jpg', 'C:\\p\\2.jpg'];
  serve({
    'GET /api/microstock/history': () =>
      [1, 2].map((id) => ({ ...chunk, id, failed_files: JSON.stringify(files) })),
  });
  const onNavigateToFile = vi.fn();
  const { wrapper } = inPage();
  render(<SubmissionHistoryView agency="adobe" onNavigateToFile={onNavigateToFile} />, { wrapper });
  for (const button of await screen.findAllByTitle('C:\\p\\2.jpg')) fireEvent.click(button);
  expect(onNavigateToFile.mock.calls).toEqual([
    ['C:\\p', '2.jpg'],
    ['C:\\p', '2.jpg'],
  ]);
  expect(document.body.textContent).not.toContain('+1 folder');
});

it('names a failed file as it is called by now', async () => {
  const at = new Date().toISOString();
  let name = '2.jpg';
  const run = () => ({
    id: 1,
    folder: '/p',
    started_at: at,
    completed_at: at,
    failed_files: `["/p/${name}"]`,
  });
  serve({ 'GET /api/microstock/history': () => [run()] });
  const events = serveEvents();
  const { render: renderInPage, wrapper } = inPage();
  renderInPage(useMetadataNews);
  render(<SubmissionHistoryView agency="adobe" />, { wrapper });
  await screen.findByText('✗ 2.jpg');
  name = '3.jpg';
  act(() => events.tell('status', { type: 'files:came', paths: ['/p/3.jpg'] }));
  await screen.findByText('✗ 3.jpg');
});
