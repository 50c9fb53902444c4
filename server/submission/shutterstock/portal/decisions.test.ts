import type { Page } from 'puppeteer-core';
import { expect, test, vi } from 'vitest';
import type { SavedCookie } from '../../browser/cookies';
import { acceptedIdsOf, indexIngested } from './leftovers/accepted';
import { classifyDuplicates, type DuplicateOptions } from './leftovers/rules';
import { doubtfulLast, indexBucket, parseBucketPage, portalStateFor } from './leftovers/unsent-reasons';
import { correctionOf } from './metadata/corrections';
import { classifyTargets, findLostMarks } from './metadata/verdict';
import { buildRepairUpdate, bulkUpdateMetadata, planWriteCalls, type RepairUpdate } from './metadata/write';
import { parseLimitMediaType, parseSubmittedCount } from './page/notifications';
import { pickCookiesToRestore } from './session/cookies';

/** The upload begins at 100,000 on the portal's clock. */
const OPTIONS = {
  uncheckedNames: [],
  acceptedIds: new Set(['taken']),
  sentAgain: new Set(['a.jpg']),
  chunkUploadStartedAt: 280_000,
  serverOffsetMs: -180_000,
  dryRun: false,
};
const UNCHECKED = { uncheckedNames: ['a.jpg'] };
const card = (uploadedAt: unknown, id = `${uploadedAt}`, originalFilename = 'A.JPG') => ({
  id,
  originalFilename,
  uploadedAt,
});
const DOUBLE = [card(103_000), card(104_000)];

test.each<[string, ReturnType<typeof card>[], Partial<DuplicateOptions>, string]>([
  ['only an accepted copy', [card(0, 'taken')], {}, 'notSeen'],
  ['one card of a checked name', [card(0)], {}, 'inPlay seen'],
  ['an unchecked name, older', [card(96_999)], UNCHECKED, 'keptOut notSeen'],
  ['an unchecked name, near the start', [card(97_000)], UNCHECKED, 'inPlay seen unproven'],
  ['an unchecked name, no time', [card('soon')], UNCHECKED, 'inPlay seen unproven'],
  ['an unchecked name, newer', [card(103_000)], UNCHECKED, 'inPlay seen'],
  ['our double', DOUBLE, {}, 'keepOne seen'],
  ['two cards of a file that was sent once', DOUBLE, { sentAgain: new Set() }, 'keptOut seen'],
  ['a double within the margin', [card(102_999), card(104_000)], {}, 'keptOut seen'],
  ['a double of another extension', [card(103_000), card(104_000, '2', 'a.png')], {}, 'keptOut seen'],
  ['a double beside an accepted copy', [...DOUBLE, card(105_000, 'taken')], {}, 'keptOut seen'],
  ['a double of an unchecked name', DOUBLE, UNCHECKED, 'keptOut seen'],
  ['a double with Auto Submit off', DOUBLE, { dryRun: true }, 'keptOut seen'],
  ["a double without the portal's clock", DOUBLE, { serverOffsetMs: null }, 'keptOut seen'],
])('whose card it is: %s', (_, records, options, expected) => {
  const verdict = classifyDuplicates(['a.jpg'], records, { ...OPTIONS, ...options });
  const lists = Object.entries(verdict).filter(([, names]) => [...names].length > 0);
  expect(lists.map(([list]) => list).join(' ')).toBe(expected);
});

test.each<[string[], number | null, string[]]>([
  [['7'], -180_000, ['7', 'media']],
  [[], -180_000, ['100000', 'media']],
  [[], null, ['media']],
])('the ids of an accepted file (%#)', (recordIds, serverOffsetMs, ids) => {
  const outcome = { mediaId: 'media', status: 'pending' as const, reasons: [], uploadedDate: '' };
  const known = {
    ...OPTIONS,
    serverOffsetMs,
    ownRecordIds: new Map(),
    baseline: indexIngested([card(99_999), card(100_000)]),
  };
  expect(acceptedIdsOf('a.jpg', { state: 'submitted', recordIds, outcome }, known)).toEqual(ids);
});

test.each([
  [{ categories: [12] }, false, 'the portal reported its categories in an unrecognised shape'],
  [{ categories: [{ name: 'Nature' }], description: ' ' }, true, 'missing on the portal: description'],
  [{ description: 'Fish & chips' }, true, 'missing on the portal: description'],
  [{ description: 'Ann&#39;s lake' }, false, ''],
  [{ releases: [7] }, true, 'missing on the portal: model release 9'],
  [{ releases: 'unreadable' }, false, ''],
  [{ categories: null }, false, 'no category on the portal and none in the uploaded CSV'],
])('the verdict on a record with %j', (fields, repairable, reason) => {
  const whole = { description: 'Lake', keywords: ['lake'], categories: ['Nature'], releases: [9, 7] };
  const row = {
    ...whole,
    categories: [],
    releaseIds: ['7', '9'],
    editorial: false,
    mature: false,
    illustration: false,
  };
  const [verdict] = classifyTargets({
    targets: ['a.jpg'],
    records: [{ ...card(0, 'own'), ...whole, ...fields }, card(0, 'namesake')],
    csvRows: new Map([['a', row]]),
    ownRecordIds: new Map([['a.jpg', 'own']]),
  });
  expect(verdict).toMatchObject({ repairable, reason });
});

test.each([
  [{ categories: ['Nature'] }, []],
  [{ categories: [12] }, []],
  [{ categories: [] }, ['Editorial', 'Illustration']],
  [{ categories: [], isEditorial: true }, ['Illustration']],
  [{ categories: ['Nature'], isEditorial: false, isIllustration: null }, ['Editorial']],
])('an editorial illustration whose card has %j lacks the marks %j', (fields, marks) => {
  const row = { ...TOLD, editorial: true, illustration: true };
  expect(findLostMarks({ ...card(0), ...fields }, row)).toEqual(marks);
  expect(findLostMarks({ ...card(0), ...fields }, TOLD)).toEqual([]);
});

const TOLD = {
  description: 'A  lake',
  keywords: ['lake'],
  categories: ['Nature'],
  releaseIds: [],
  editorial: false,
  mature: false,
  illustration: false,
};

test.each([
  ['as the CSV has left it', {}, ['mist', 'lake', 'own']],
  ['with its categories as ids', { categories: ['12'] }, ['mist', 'lake', 'own']],
  ['that the CSV did not fill', { description: '', keywords: [], categories: [] }, ['mist', 'lake']],
  ['with another description', { description: 'a lake' }, undefined],
  ['with a keyword less', { keywords: ['own'] }, undefined],
  ['with another category', { categories: ['Nature', 'People'] }, undefined],
])('a corrected text is written to a card %s: %j', (_, fields, keywords) => {
  const held = {
    description: 'A lake',
    keywords: ['Lake', 'own'],
    categories: [{ name: 'Nature' }],
    ...fields,
  };
  const row = { ...TOLD, keywords: ['mist', 'lake'] };
  expect(correctionOf({ ...card(0), ...held }, TOLD, row, false)?.row.keywords).toEqual(keywords);
  expect(correctionOf({ ...card(0), ...held }, TOLD, TOLD, false)).toBeUndefined();
});

test('a photo that is no longer mature content loses the mark', () => {
  const marked = { ...card(0), isAdult: true };
  const correction = correctionOf(marked, { ...TOLD, mature: true }, TOLD, false);
  expect(correction && buildRepairUpdate(correction.card, correction.row, [])).toMatchObject({
    isAdult: false,
  });
});

test('a write that attaches a release goes alone, the others by fifty', () => {
  const updates = Array.from({ length: 53 }, (_, n) => ({
    releases: [7],
    attachReleaseIds: n > 50 ? ['9'] : [],
  }));
  expect(planWriteCalls(updates as RepairUpdate[]).map((call) => call.length)).toEqual([1, 1, 50, 1]);
});

test.each([
  [400, {}, 3],
  [200, { success: false }, 3],
  [403, { success: false }, 1],
  [500, {}, 1],
])('two updates that are answered with %s %j take %s request(s)', async (status, body, requests) => {
  const evaluate = vi.fn(async () => ({ status, text: JSON.stringify(body) }));
  const updates = ['1', '2'].map((id) => ({ id, attachReleaseIds: [] }) as unknown as RepairUpdate);
  const refused = await bulkUpdateMetadata({ evaluate } as unknown as Page, updates, () => {});
  expect([[...refused], evaluate.mock.calls.length]).toEqual([['1', '2'], requests]);
});

test('a photo that the portal may refuse is tried behind the others', () => {
  const keywords = Array.from({ length: 60 }, (_, index) => `word ${index}`);
  const row = { ...TOLD, description: 'A lake in the mist', keywords };
  const rows = {
    short: { ...row, description: 'Old harbour' },
    whole: row,
    signs: { ...row, description: 'A lake of < 3 miles' },
    few: { ...row, keywords: ['lake'] },
  };
  const tried = doubtfulLast(
    ['short.jpg', 'signs.jpg', 'whole.jpg', 'few.jpg'],
    new Map(Object.entries(rows)),
  );
  expect(tried).toEqual(['whole.jpg', 'short.jpg', 'signs.jpg', 'few.jpg']);
});

test('the newest row of a name answers for it, and another payload is no empty bucket', () => {
  const row = (id: string, created: string) => ({ id, filename: 'A.jpg', created });
  const index = indexBucket([row('1', '2026-01-01'), row('2', '2026-02-01'), row('3', '2026-02-01')], {
    2: false,
  });
  expect(portalStateFor('a.jpg', index)).toBe('blocked');
  expect(portalStateFor('a.png', index)).toBe('not-on-portal');
  expect(parseBucketPage({ pageProps: { data: [] } })).toHaveProperty('unusable');
});

test.each([
  ['You\u2019ve reached your submission\u00a0limit for photos and clips', 'video', null],
  ['Submission limit of 500 images reached', 'photo', null],
  ['Submission limit reached', null, null],
  ['20 videos have been submitted successfully', null, 20],
])('the toast "%s"', (text, type, count) => {
  expect([parseLimitMediaType(text), parseSubmittedCount(text)]).toEqual([type, count]);
});

test.each([
  [100, undefined, false],
  [-1, undefined, true],
  [300, 200, true],
  [200, 200, false],
  [300, -1, false],
  [-1, 200, false],
])('at 100, a saved cookie until %s over a live one until %s is restored: %s', (saved, live, isRestored) => {
  const cookie = (expires: number) => ({ name: 'sid', domain: 'x', path: '/', expires }) as SavedCookie;
  expect(pickCookiesToRestore([cookie(saved)], live ? [cookie(live)] : [], 100).length > 0).toBe(isRestored);
});
