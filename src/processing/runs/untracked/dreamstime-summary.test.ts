/*
 * Checks the title and one detail line of the Dreamstime summary against the real texts. Each case
 * is a small change laid over WELL, a run that sent both files and delivered its CSV.
 */
import { expect, test } from 'vitest';
import type {
  DreamstimeCsvEntry,
  DreamstimeSummary,
} from '../../../../common/agencies/deliveries/dreamstime';
import { initI18n, type Translate } from '../../../lib/text/i18n';
import { formatDreamstimeSummary } from './dreamstime-summary';

const t = initI18n().t as Translate;
const names = (count: number) => Array.from({ length: count }, (_, at) => `${at + 1}.jpg`);
/**
 * Rows and attempts differ on purpose of the check: a line that counts 2 files or 3 attempts fails
 * if it takes the wrong one.
 */
const csv = (status: DreamstimeCsvEntry['status']): DreamstimeCsvEntry[] => [
  { kind: 'image', status, rows: 2, attempts: 3, localPath: '/p/x.csv' },
];

/**
 * Nothing here raises a problem, so a problem in a title comes from the change of the case.
 */
const WELL: DreamstimeSummary = {
  ...{
    alreadyInFtp: [],
    markedUploaded: [],
    unsupported: [],
    failed: [],
    notSent: [],
    untitled: [],
    pending: [],
  },
  ...{ builderWarnings: [], builderSkipped: [], stopped: false },
  mode: 'upload-apply',
  selected: 2,
  sent: names(2),
  gate: 'ingested',
  csvs: csv('delivered'),
};
/**
 * Clears `sent` along with the mode, since WELL has two sent files.
 */
const APPLY = { mode: 'apply-only' as const, sent: [] };

// Some rows also pin precedence and shortening. With 3 failed and 1 untitled, the title tells only
// the failed ones; of 12 untitled names, five are shown and the rest become "7 more".
test.each<[Partial<DreamstimeSummary>, string, string]>([
  [
    {},
    '2 files sent · metadata picked up',
    'Image CSV sent and picked up by Dreamstime (2 files) — saved at /p/x.csv.',
  ],
  [
    { selected: 5, failed: names(3), untitled: names(1) },
    '2 of 5 sent · 3 failed',
    '3 files failed to upload',
  ],
  [
    { stopped: true, csvs: [] },
    '2 files sent · stopped',
    'Stopped after sending 2 files; no CSV was delivered.',
  ],
  [{ stopped: true, sent: [], csvs: [] }, 'Nothing was sent · stopped', 'Stopped before any file was sent.'],
  [{ gate: 'error', csvs: [] }, '2 files sent · CSV not sent', 'FTP folder could not be read'],
  [{ csvs: csv('stuck') }, '2 files sent · CSV not delivered', 'not delivered after 3 attempts'],
  [{ untitled: names(12) }, '2 files sent · 12 without a title', '4.jpg, 5.jpg and 7 more.'],
  [
    { builderWarnings: ['3 files had no category: a, b'] },
    '2 files sent · metadata picked up',
    '3 files had no category — Dreamstime',
  ],
  [
    { sent: [], markedUploaded: names(2) },
    'Nothing was sent · 2 already uploaded',
    '2 files are marked as uploaded, so they were not sent again: 1.jpg, 2.jpg. Use Clear Uploaded to send them.',
  ],
  [APPLY, 'CSV sent · check Uploads', 'If these files were not uploaded first'],
  [
    { ...APPLY, csvError: 'disk full', csvs: [] },
    'CSV could not be saved',
    'could not be built or saved (disk full)',
  ],
])('%j', (change, title, line) => {
  // The empty message keeps the fallback for an event without a run from passing as a title. No
  // outcome is given, so the tone is not checked here.
  const { text, details } = formatDreamstimeSummary(t, { message: '', dreamstime: { ...WELL, ...change } });
  expect(text).toBe(title);
  expect(details).toContainEqual(expect.stringContaining(line));
});
