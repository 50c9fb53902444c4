import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import type { ReleaseDocument } from '../../../common/releases/documents';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { commitBatch, gettyStoreRead, setStatus } from '../../services/status-controller';
import { closeDatabase } from '../../services/storage/database';
import { batchListPath } from './portal/api/batch-list';
import { timeZone } from './portal/api/csv-template';
import { makeS3Key } from './portal/api/s3-upload';
import { ownAmong, type Tile } from './portal/page/tiles';
import { uploadFiles } from './portal/page/upload';
import { isSignedInAddress } from './portal/urls';
import { listedOutcome, type Outcome, shownOutcome } from './readers/noted-submits';
import { gateCleanupResult, isAbandonedBatch } from './run/chunk/cleanup-rules';
import { clearOwnStatus } from './run/chunk/records';
import { resolveContentType, selectFiles } from './run/file-selection';
import { buildUpdate } from './run/metadata/entries';
import { mergeKeywords } from './run/metadata/keywords';
import { missingFields } from './run/metadata/readiness';
import { attachGettyReleases, type ReleaseStepDeps } from './run/metadata/releases';

describe('the portal', () => {
  it.each([
    ['https://esp.gettyimages.com/agreement', true],
    ['https://esp.gettyimages.com/sign-in?returnUrl=/contribute/batches', false],
    ['about:blank', false],
    ['chrome-error://chromewebdata/', false],
  ])('at %s is signed in: %s', (url, expected) => expect(isSignedInAddress(url)).toBe(expected));

  it('gets keys, time zones and a list that reaches into next year', () => {
    expect(makeS3Key('p', '7', 'Shoot 1 (final)😀.pdf')).toMatch(/^p\/batch_7\/\d+_Shoot_1__final__\.pdf$/);
    expect([0, 345, -210].map(timeZone)).toEqual(['+00:00', '+05:45', '-03:30']);
    expect(batchListPath(1, new Date(2031, 4, 6))).toContain('date_to=2032-05-06');
  });
});

describe('the files of a run', () => {
  it.each([
    [[], ['a.jpg', 'b.mov']],
    [
      ['B.MOV', 'a.jpg', '{folder}/a.jpg'],
      ['a.jpg', 'b.mov'],
    ],
    [['gone.jpg'], []],
    [['sub/a.jpg'], []],
  ])('asked for as %j are %j', async (asked, expected) => {
    const folder = mkdtempSync(join(tmpdir(), 'getty-files-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    for (const name of ['a.jpg', 'b.mov', 'c.txt']) writeFileSync(join(folder, name), '');
    const entries = asked.map((entry) => entry.replace('{folder}', folder));
    expect((await selectFiles(folder, entries)).map((file) => file.basename)).toEqual(expected);
  });

  it('stay illustrations when AI-generated', () => {
    expect(resolveContentType({ editorial: false, illustration: true, aiGenerated: true })).toBe(
      'illustration',
    );
  });

  it('keep the record of an earlier submission when a forced upload is refused', () => {
    openMemoryDatabase();
    onTestFinished(closeDatabase);
    const paths = ['/p/earlier.jpg', '/p/by-hand.jpg', '/p/failed.jpg'];
    commitBatch({ agency: 'getty', filePaths: ['/p/earlier.jpg'], status: 'submitted', batchId: '1' });
    setStatus('getty', ['/p/by-hand.jpg'], 'submitted');
    setStatus('getty', ['/p/failed.jpg'], 'failed');
    clearOwnStatus('2', paths);
    const left = gettyStoreRead.getStatusForFiles(paths);
    expect(paths.map((path) => left.has(path))).toEqual([true, true, false]);
  });
});

it('an upload waits no longer than its limit for a page that hangs', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const uploadFile = vi.fn();
  const page = {
    url: () => 'https://esp.gettyimages.com/contribute/batches/7',
    waitForSelector: async () => ({ uploadFile }),
    // The browser's driver gives each question up after ten minutes.
    evaluate: () => new Promise((_, reject) => setTimeout(reject, 600_000)),
    isClosed: () => false,
    browser: () => ({ connected: true }),
  } as unknown as Page;
  const over = vi.fn();
  const { signal } = new AbortController();
  uploadFiles({ page, batchId: '7' }, ['a.jpg'], () => {}, signal).then(over, over);
  await vi.waitFor(() => expect(uploadFile).toHaveBeenCalled());
  // Its limit is 5 minutes.
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(over).toHaveBeenCalledWith(undefined);
});

describe('metadata', () => {
  const metaOf = (filename: string) => ({
    ...{ filename, title: '', description: '', keywords: [filename], country: '' },
    dateRaw: '2025-09-15T00:00:00.000Z',
  });
  const entryAt = (absPath: string, country = '') => {
    return { file: basename(absPath), absPath, keywords: [], country };
  };

  it('is found by the whole name, and by the stem only where that means one photo', () => {
    const names = ['IMG_1.jpg', 'IMG_1.png', 'img_2.jpeg'];
    const rows = ['img_1.JPG', 'IMG_1.png', 'IMG_1.tif', 'IMG_2.JPG'].map((file_name, id) => ({
      id,
      file_name,
    }));
    const termsOf = (contentType: 'none' | 'video') =>
      buildUpdate(
        rows,
        names.map(metaOf),
        { contentType, entries: names.map((name) => entryAt(name)) },
        '',
      ).map(({ keywords }) => keywords?.[0]?.term);
    expect(termsOf('none')).toEqual(['IMG_1.jpg', 'IMG_1.png', undefined, 'img_2.jpeg']);
    expect(termsOf('video')).toEqual(['IMG_1.jpg', 'IMG_1.png', undefined, undefined]);
  });

  it('is keywords and its own country alone for a photo under another ending', () => {
    const meta = { ...metaOf('a.jpeg'), title: 'Quay', description: 'A quay at dusk', country: 'Chile' };
    const batch = { contentType: 'none', entries: [entryAt('/s/a.jpeg')] } as const;
    expect(buildUpdate([{ id: 1, file_name: 'a.jpg' }], [meta], batch, 'Norway')).toEqual([
      { id: 1, country_of_shoot: 'Chile', keywords: [{ term: 'a.jpeg' }] },
    ]);
  });

  it.each([
    ['illustration', { created_date: '2025-09-15' }],
    ['editorial', { camera_shot_date: '09/15/2025' }],
    ['video', { recorded_date: '2025-09-15', shot_speed: 'Real Time' }],
  ] as const)('dates %s in its own field', (contentType, date) => {
    const batch = { contentType, entries: [entryAt('/s/a.jpg')] };
    expect(buildUpdate([{ id: 1, file_name: 'a.jpg' }], [metaOf('a.jpg')], batch, '')).toEqual([
      { id: 1, ...date, keywords: [{ term: 'a.jpg' }] },
    ]);
  });

  it.each([
    ['none', { now: 'Chile', settings: 'Norway', atStart: 'Peru', nearby: 'Fiji' }, 'Chile'],
    ['none', { now: '', settings: 'Norway', atStart: 'Peru', nearby: 'Fiji' }, 'Norway'],
    ['none', { now: '', settings: '', atStart: 'Peru', nearby: 'Fiji' }, 'Peru'],
    ['none', { now: '', settings: '', atStart: '', nearby: 'Fiji' }, 'Fiji'],
    ['video', { now: 'Chile', settings: 'Norway', atStart: 'Peru', nearby: 'Fiji' }, 'Chile'],
    ['video', { now: '', settings: 'Norway', atStart: '', nearby: 'Fiji' }, 'Fiji'],
    ['video', { now: '', settings: 'Norway', atStart: '', nearby: '' }, 'Norway'],
    ['video', { now: '', settings: '', atStart: '', nearby: '' }, undefined],
  ] as const)('takes for a file of type %s, of the countries %o, %s', (contentType, known, country) => {
    const entries = [
      entryAt('/elsewhere/a.jpg', 'Japan'),
      entryAt('/S/b.jpg', known.nearby),
      entryAt('/s/c.jpg', known.atStart),
    ];
    const metas = entries.map(({ file }) => ({ ...metaOf(file), country: known.now }));
    const rows = [{ id: 1, file_name: 'c.jpg' }];
    const [update] = buildUpdate(rows, metas, { contentType, entries }, known.settings);
    expect(update?.country_of_shoot).toBe(country);
  });

  it('tells what the portal misses in a file, under the name that it echoes', () => {
    const entries = [entryAt('/s/Quay.jpg')];
    const errors = { country_of_shoot: ["can't be blank"], headline: [] };
    const rows = [
      { id: 1, file_name: 'quay.JPG', submittable: false, errors },
      { id: 2, file_name: 'other.jpg', submittable: false, errors },
    ];
    const lacking =
      "country_of_shoot can't be blank (enter a Country for it, or a Default Country in Settings → General), headline can't be blank";
    expect([...missingFields(rows, { entries })]).toEqual([['/s/Quay.jpg', lacking]]);
    expect(missingFields([{ ...rows[0]!, submittable: true }], { entries }).size).toBe(0);
  });

  it('drops unknown terms first when suggestions pass the limit', () => {
    const valid = Array.from({ length: 58 }, (_, place) => ({ term: `Term${place}` }));
    const red = ['x', 'y'].map((term) => ({ term, valid: false }));
    const merged = mergeKeywords([...red, ...valid], [{ term: 'term0' }, { term: 'new' }]);
    expect(merged.slice(57).map(({ term }) => term)).toEqual(['Term57', 'new', 'x']);
  });
});

describe('releases', () => {
  const CHOSEN = 'ANN\\Beach.PDF';
  const document: ReleaseDocument = {
    relativePath: 'ann/beach.pdf',
    fileName: 'beach.pdf',
    folderName: 'ann',
    extension: 'pdf',
    pageSiblings: [],
    models: [{ id: 1, fullLegalName: 'Ann', folderName: 'ann' }],
    origin: 'imported-standard',
    unresolvedReason: null,
    enabled: true,
  };
  const fails = () => Promise.reject(new Error('no'));

  async function attach(changed: Partial<ReleaseStepDeps> = {}) {
    const deps: ReleaseStepDeps = {
      readSelection: (path) => (path.endsWith('plain.jpg') ? [] : [CHOSEN]),
      scan: () => [document],
      getModel: () => ({
        fullLegalName: 'Ann',
        dateOfBirth: '',
        gender: 'Others',
        ethnicities: ['Chinese', ''],
      }),
      exists: (path) => basename(path) === 'beach.pdf',
      readFile: async () => Buffer.from('signed'),
      upload: async () => 'key',
      create: vi.fn(async () => '9'),
      associate: vi.fn(async () => {}),
      readAssociations: async () => ['1', '2'].map((contributionId) => ({ contributionId, releaseId: '9' })),
      ...changed,
    };
    const filePaths = ['/a.jpg', '/b.jpg', '/unlisted.jpg', '/plain.jpg'];
    const contributions = ['A.JPG', 'b.jpg', 'plain.jpg'].map((file_name, place) => ({
      id: place + 1,
      file_name,
    }));
    return { deps, ...(await attachGettyReleases({ batchId: '7', filePaths, contributions, deps })) };
  }

  it('sends a shared document once, read under the spelling of the library', async () => {
    const { deps, excluded } = await attach();
    expect([...excluded.keys()]).toEqual(['/unlisted.jpg']);
    expect(deps.associate).toHaveBeenCalledExactlyOnceWith('7', '9', ['1', '2']);
    expect(deps.create).toHaveBeenCalledExactlyOnceWith('7', {
      file_name: 'Ann',
      file_path: 'key',
      mime_type: 'application/pdf',
      release_type: 'Model',
      enhanced: false,
      model_date_of_birth: '',
      submission_batch_id: '7',
      model_gender: 'Other - refer to release',
      model_ethnicities: ['Asian, Chinese'],
    });
  });

  it.each<[string, Partial<ReleaseStepDeps>]>([
    [`Release document is no longer in the library: ${CHOSEN}`, { scan: () => [] }],
    ['Release cannot be sent to Getty — ', { scan: () => [{ ...document, pageSiblings: ['2.jpg'] }] }],
    [`Release document is missing from disk: ${CHOSEN}`, { exists: () => false }],
    [`No model profile for release: ${CHOSEN}`, { getModel: () => null }],
    [`Release upload failed for ${CHOSEN}: no`, { upload: fails }],
    [`Release failed for Ann (${CHOSEN}): no`, { associate: fails }],
    ['Could not confirm releases attached: no', { readAssociations: fails }],
    ['Getty did not confirm the release attached', { readAssociations: async () => [] }],
  ])('holds a file back: %s', async (reason, changed) => {
    const { excluded } = await attach(changed);
    expect([excluded.get('/a.jpg'), excluded.has('/plain.jpg')]).toEqual([
      expect.stringContaining(reason),
      false,
    ]);
  });
});

describe('a submit that was not seen to its end', () => {
  const row = (fileName: string | null, status = 'review') => ({ fileName, fileId: '9', status });
  const counts = (all: number, pending: number) => ({
    id: 1,
    contributions_count: all,
    pending_contributions_count: pending,
    contributions_awaiting_review_count: all - pending,
  });
  const kindsOf = (outcome: Outcome) =>
    Object.entries(outcome).flatMap(([kind, files]) => files.map(() => kind));

  it.each([
    ['went', 'with all of its batch', [row('A.JPG')], counts(1, 0)],
    ['went', 'by its verdict', [row('a.jpg', 'rejected')], undefined],
    ['unknown', 'where some file is pending', [row('a.jpg'), row('b.jpg')], counts(2, 1)],
    ['unknown', 'missing from a short list', [row('b.jpg')], counts(2, 0)],
    ['unknown', 'missing from an empty answer', [], counts(1, 0)],
    ['unknown', 'missing where nothing is counted', [row('b.jpg')], undefined],
    ['unknown', 'missing beside a row without a name', [row(null)], counts(1, 0)],
    ['gone', 'missing from the whole list', [row('b.jpg')], counts(1, 0)],
    ['unknown', 'that waits beside a decided one', [row('a.jpg'), row('b.jpg', 'approved')], counts(2, 1)],
    [
      'unsent',
      'the same, where it is the user’s',
      [row('a.jpg'), row('b.jpg', 'approved')],
      counts(2, 1),
      true,
    ],
    ['unknown', 'the user’s, beside one in review', [row('a.jpg'), row('b.jpg')], counts(2, 1), true],
  ])('takes a file as "%s" %s', (expected, _, rows, batch, isForUser = false) => {
    const open = { files: [{ file: 'a.jpg', absPath: '/p/renamed.jpg' }], isForUser };
    expect(kindsOf(listedOutcome(open, rows, batch))).toEqual(expected === 'gone' ? [] : [expected]);
  });

  const tile = (...markers: Tile['markers']) => [{ name: 'A.jpg', markers }];
  it.each([
    ['went', 'in review', tile('review'), undefined],
    ['unsent', 'ready, whatever the counts', tile('ready'), undefined],
    ['unsent', 'still processed, with nothing in review', tile('ghost'), counts(1, 1)],
    ['unknown', 'still processed, with one in review that is not seen', tile('ghost'), counts(2, 1)],
    ['unknown', 'still processed, without counts', tile('ghost'), undefined],
  ])('takes what the page shows as "%s" when it is %s', (expected, _, tiles, batch) => {
    const inReview = tiles.flatMap(({ name, markers }) =>
      markers.includes('review') ? [{ filename: name, id: '9' }] : [],
    );
    const outcome = shownOutcome([{ file: 'a.jpg', absPath: '/p/a.jpg' }], inReview, tiles, batch);
    expect(kindsOf(outcome)).toEqual([expected]);
  });
});

describe('the files of a batch', () => {
  it.each([
    [
      ['A.JPG', 'b.jpg', 'theirs.jpg', ''],
      ['A.JPG', 'b.jpg'],
    ],
    // The upload API may have made an entry for a file that was lost later.
    [
      ['a.jpg', 'b.jpg', 'lost.jpg', 'theirs.jpg'],
      ['a.jpg', 'b.jpg', 'lost.jpg'],
    ],
    [['a.jpg', 'b_1.jpg', 'theirs.jpg']],
    [['a.jpg', '']],
  ])('of %j are taken for the run’s: %j', (names, own = names) => {
    const entries = ['a.jpg', 'b.jpg'].map((file) => ({ file }));
    const batch = { page: {} as Page, batchId: '7', fileNames: ['a.jpg', 'b.jpg', 'lost.jpg'], entries };
    const items = names.map((name) => ({ name }));
    expect(ownAmong(batch, items, 'name').map(({ name }) => name)).toEqual(own);
  });
});

describe('the clean-up', () => {
  const pending = { contributions_count: 2, pending_contributions_count: 2 };

  it.each([
    [undefined, 0, 'counts-absent'],
    [{}, 0, 'counts-absent'],
    [{ ...pending, contributions_count: 3 }, 0, 'not-all-pending'],
    [{ ...pending, queued_contributions_count: '0' }, 0, 'protected-bucket'],
    [pending, 1, 'pipeline-confirmed-submissions'],
    [{ ...pending, reviewed_contributions_count: null }, 0, undefined],
  ])('judges a batch of %j with %i confirmed: %s', (counts, confirmed, blockedBy) => {
    expect(isAbandonedBatch(counts, confirmed)).toEqual({ abandoned: !blockedBy, blockedBy });
  });

  it.each([
    [0, 0, [], 'noop'],
    [0, 0, ['a'], 'zero'],
    [2, 0, ['a'], 'zero'],
    [2, 1, ['a'], 'partial'],
    [2, 2, ['a'], 'full'],
  ])('of %i tiles removed %i, for %j: %s', (expected, removed, failed, kind) => {
    expect(gateCleanupResult({ expected, removed, removedFileIds: [] }, failed).kind).toBe(kind);
  });
});
