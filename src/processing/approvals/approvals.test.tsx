import { act, cleanup, renderHook } from '@testing-library/react';
import i18next from 'i18next';
import { afterEach, expect, it, vi } from 'vitest';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import { serve } from '../../../tests/page/serve';
import { notify } from '../../lib/shell/toast';
import { initI18n, type Translate } from '../../lib/text/i18n';
import { useApprovalCheck, useApprovalDelta } from './approval-check';
import { DEFAULT_RANGE_VALUES, lastApprovalRangeValues } from './ranges';
import { confirmStatusRefresh, requestStatusRefresh } from './status-refresh';
import { folderStatusRefreshMessage, statusRefreshEtaMinutes } from './status-refresh-texts';

initI18n();

afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/** Reads two ranges, whose streams end as given; each that is asked for brings one approval. */
async function check(agency: TrackedAgency, ...endings: object[]) {
  const told: string[] = [];
  for (const kind of ['error', 'warning'] as const) {
    vi.spyOn(notify, kind).mockImplementation((text) => void told.push(text));
  }
  let asked = 0;
  serve({
    [`GET /api/microstock/${agency}/approval-count`]: () => ({ approved: asked, rejected: 0 }),
    [`POST /api/microstock/${agency}/fetch-approval`]: () =>
      new Response(`data: ${JSON.stringify(endings[asked++])}\n\n`),
  });
  const { result } = renderHook(() => ({ ...useApprovalCheck(agency), delta: useApprovalDelta(agency) }));
  await act(() =>
    result.current.startMultiFetch([
      { status: 'approved', startPage: 201, endPage: 210 },
      { status: 'rejected', startPage: 1, endPage: 5 },
    ]),
  );
  return { summary: result.current.state.summary, delta: result.current.delta, told, asked };
}

const DONE = { type: 'check:done' };

it.each([
  [[DONE, DONE], '+2 approved, +0 rejected', { approved: 2, rejected: 0 }, []],
  [
    [{ type: 'check:error', error: 'Login expired' }, DONE],
    'Error: Login expired',
    undefined,
    ['Error: Login expired'],
  ],
  [
    [{ type: 'check:error', error: 'submission.browser.chromeNotFound' }, DONE],
    expect.stringContaining('Error: Google Chrome was not found.'),
    undefined,
    [expect.stringContaining('Error: Google Chrome was not found.')],
  ],
  [[DONE, { type: 'check:start' }], 'Stopped', undefined, []],
])('shows gains only when every range was read: %j', async (endings, summary, delta, told) => {
  expect(await check('shutterstock', ...endings)).toEqual({ summary, delta, told, asked: 2 });
});

it('stops at the page that Adobe refuses, and offers to go on from there', async () => {
  const { asked, told } = await check('adobe', { type: 'check:error', code: 'throttled', page: 203 });
  expect([asked, told]).toEqual([1, [expect.stringContaining('stopped at page 203')]]);
  expect(lastApprovalRangeValues('adobe')).toEqual({
    approved: { isTicked: true, startPage: 203, endPage: 210 },
    rejected: { isTicked: true, startPage: 1, endPage: 5 },
  });
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3_600_000);
  expect(lastApprovalRangeValues('adobe')).toEqual(DEFAULT_RANGE_VALUES);
});

it.each([
  [{}, 'success', 'Shutterstock: 8 checked — 2 approved, 5 still in review, 1 deleted'],
  [{ couldNotCheck: 1 }, 'warning', '1 could not be checked'],
  [{ loginRequired: true, checked: 0 }, 'error', 'Nothing was checked.'],
  [{ throttled: true }, 'error', '8 of 9 files were checked'],
  [{ error: 'Boom' }, 'error', 'The results so far are saved. Error: Boom'],
  [{ error: 'submission.browser.chromeNotFound', checked: 0 }, 'error', 'Google Chrome was not found.'],
])('words a status refresh with %j', (more, severity, text) => {
  const counts = {
    total: 9,
    checked: 8,
    approved: 2,
    rejected: 0,
    inReview: 5,
    deleted: 1,
    couldNotCheck: 0,
  };
  const message = folderStatusRefreshMessage(
    'shutterstock',
    { ...counts, loginRequired: false, ...more },
    i18next.t as Translate,
  );
  expect(message).toEqual({ severity, text: expect.stringContaining(text) });
});

it('estimates a status refresh from one minute on', () => {
  expect([119, 120].map((count) => statusRefreshEtaMinutes(count, 'getty'))).toEqual([0, 2]);
});

it('who loses the line to a run hears that it may have gone on', async () => {
  const said = vi.spyOn(notify, 'error').mockImplementation(() => {});
  vi.spyOn(notify, 'info').mockImplementation(() => {});
  const breakOff = () => {
    throw new TypeError('Failed to fetch');
  };
  serve({
    'GET /api/microstock/adobe/folder-status-refresh/count': () => ({ count: 1 }),
    'POST /api/microstock/adobe/folder-status-refresh': breakOff,
    'POST /api/microstock/adobe/check-approval': breakOff,
    '*': () => ({}),
  });
  await requestStatusRefresh('adobe', { folder: '/Shoot' }, 'Shoot');
  await confirmStatusRefresh();
  const { result } = renderHook(() => useApprovalCheck('adobe'));
  await act(() => result.current.start());
  const hint = expect.stringContaining('see what has been done before you try again');
  expect(said.mock.calls.map(([text]) => text)).toEqual([hint, hint]);
});
