/*
 * Checks the title and one detail line of the Depositphotos summary against the real texts, then
 * the credentials and error wording of the run config. The helper `worded` lays the change of a
 * case over an upload of two sent files, so a case states only what differs. Rewording a
 * translation can fail these tests.
 */
import { expect, test } from 'vitest';
import {
  type DepositphotosSummary,
  emptyDepositphotosSummary,
  NAME_LISTS,
} from '../../../../common/agencies/deliveries/depositphotos';
import { initI18n, type Translate } from '../../../lib/text/i18n';
import { DEPOSITPHOTOS_RUN_CONFIG } from './depositphotos';
import { formatDepositphotosSummary } from './depositphotos-summary';

const t = initI18n().t as Translate;
const BOTH = ['a.jpg', 'b.jpg'];
/**
 * Also clears `sent`, because the base in `worded` has two sent files, which would not fit an
 * apply-only run.
 */
const APPLY = { mode: 'apply-only' as const, sent: [] };
const csv = { localPath: '/p/x.csv', rows: 2, status: 'applied' as const, problems: [], moreProblems: 0 };
const problems = [{ name: 'a.jpg', reason: 'e_new' }];

/**
 * The message is empty, so words on the card can only come from the run. The change is spread last
 * and thus wins over the base.
 */
function worded(change: Partial<DepositphotosSummary>, outcome?: string) {
  const depositphotos = { ...emptyDepositphotosSummary('upload-apply', 2), sent: BOTH, ...change };
  return formatDepositphotosSummary(t, { message: '', outcome, depositphotos });
}

// A row holds the change, the outcome, the whole title and a part of one line. The title must
// match exactly; the line only has to occur within some detail.
test.each<[Partial<DepositphotosSummary>, string, string, string]>([
  [{ applied: BOTH, csv }, 'ok', '2 files sent · metadata applied and checked', 'saved at /p/x.csv.'],
  [{ ...APPLY, applied: BOTH }, 'ok', 'Metadata applied and checked · 2 files', 'submit them there'],
  [{ ...APPLY, alreadyMatching: BOTH }, 'ok', '2 files already up to date on Depositphotos', 'already have'],
  [
    { ...APPLY, alreadyDifferent: BOTH },
    'warning',
    '2 of 2 on Depositphotos · metadata applied to 0',
    'check Editorial there, too.',
  ],
  [{ ...APPLY, stopped: true }, 'warning', 'Stopped', 'no metadata was applied'],
  [{ ...APPLY, noDescription: BOTH }, 'warning', 'Nothing to apply · 2 without a description', 'Add a'],
  [
    { sent: [], markedUploaded: BOTH },
    'warning',
    'Nothing to send · 2 already uploaded',
    'use Clear Uploaded',
  ],
  [{ gate: 'error' }, 'failed', '2 files sent · Unfinished could not be read', 'in a few minutes'],
  [{ dropped: ['a.jpg'] }, 'warning', '1 of 2 on Depositphotos · 1 dropped', 'a.jpg. Run Upload and apply'],
  [
    { csv: { ...csv, status: 'rejected', problems } },
    'failed',
    '2 files sent · metadata not applied',
    '(e_new): a.jpg',
  ],
  [
    { sent: [], notSent: BOTH, ftpLoginNeeded: true },
    'failed',
    '0 of 2 on Depositphotos · metadata applied to 0',
    'Save your FTP login',
  ],
])('%j', (change, outcome, title, line) => {
  const { text, details } = worded(change, outcome);
  expect(text).toBe(title);
  expect(details).toContainEqual(expect.stringContaining(line));
});

test('has a text for every list', () => {
  const { details } = worded(Object.fromEntries(NAME_LISTS.map((list) => [list, BOTH])));
  // With all lists filled alike, a line that names its files contains both names. Just one list is
  // expected to have no such line.
  expect(details.filter((line) => line.includes('a.jpg, b.jpg'))).toHaveLength(NAME_LISTS.length - 1);
  // A missing translation would show up as its key, and a value that was not filled in as double
  // braces.
  expect(details.join()).not.toMatch(/depositphotos\.|\{\{/);
});

test('needs no FTP login for the website, and says why Chrome did not start', () => {
  const { credentials, formatError } = DEPOSITPHOTOS_RUN_CONFIG;
  // The setting has to match exactly: 'true' means the website and asks for no keys, while 'True'
  // does not count and leaves the two FTP keys.
  const needed = (value: string) => credentials?.({ depositphotosPortalUpload: value }).length;
  expect(['true', 'True'].map(needed)).toEqual([0, 2]);
  const params = { detail: 'submission.browser.chromeNotFound' };
  expect(formatError?.(t, { code: 'browserFailed', error: '', params })).toContain(
    'Google Chrome was not found',
  );
});
