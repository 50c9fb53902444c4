import { act, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { serve } from '../../../../tests/page/serve';
import { serveEvents } from '../../../../tests/page/server-events';
import { inPage } from '../../../../tests/page/test-page';
import { recordApprovalDelta } from '../../../processing/approvals/approval-check';

// Before the list makes its date format.
vi.hoisted(() => vi.stubEnv('TZ', 'America/Los_Angeles'));

import { ApprovalList } from './ApprovalList';
import { ApprovalStatusPanel } from './ApprovalStatusPanel';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
});

test('the list reads ahead, turns its pages, and shows the local day of a stored time', async () => {
  const items = Array.from({ length: 250 }, (_, at) => ({
    fileId: `${at}`,
    filePath: `/photos/${at}.jpg`,
    fileName: `${at}.jpg`,
    dateChecked: '2025-01-06 03:00:00',
  }));
  serve({
    'GET /api/microstock/adobe/approval-list': (_, { searchParams }) => ({
      items: items.slice(Number(searchParams.get('offset'))).slice(0, Number(searchParams.get('limit'))),
    }),
  });
  render(<ApprovalList agency="adobe" status="rejected" />, inPage());
  await screen.findByText('250 total');
  for (const page of [1, 2]) {
    screen.getByText(new RegExp(`${page} / 3`));
    fireEvent.click(screen.getByText('Next ›'));
  }
  screen.getByText('249.jpg');
  expect(screen.getAllByText('Jan 5, 2025')).toHaveLength(50);
});

test.each([
  ['cleared', { type: 'status:cleared', agency: 'adobe' }],
  ['deleted with its photo', { type: 'files:left' }],
])('a rejection whose mark is %s leaves the count and the open list', async (_, news) => {
  const { tell } = serveEvents();
  const rejected = Array.from({ length: 101 }, (_, at) => ({ fileId: `${at}`, filePath: `/p/${at}.jpg` }));
  serve({
    'GET /api/microstock/adobe/approval-count': () => ({ approved: 0, rejected: rejected.length }),
    'GET /api/microstock/adobe/approval-list': () => ({ items: [...rejected] }),
  });
  render(<ApprovalStatusPanel agency="adobe" />, inPage());
  fireEvent.click(await screen.findByRole('button', { name: /Rejected/ }));
  fireEvent.click(await screen.findByText('Next ›'));
  screen.getByText('100');
  const [last] = rejected.splice(-1);
  tell('status', { ...news, paths: [last!.filePath] });
  await screen.findByRole('button', { name: /^100 ?Rejected/ });
  // The second page went with its only entry.
  await screen.findByText('99');
});

test('a check that has found no verdict says so', async () => {
  serve({ 'GET /api/microstock/getty/approval-count': () => ({ approved: 0, rejected: 0 }) });
  render(<ApprovalStatusPanel agency="getty" />, inPage());
  await screen.findByText(/^No verdicts yet/);
  act(() => recordApprovalDelta('getty', { approved: 0, rejected: 0 }));
  screen.getByText('Checked: no verdicts yet on files that CVO has submitted.');
});
