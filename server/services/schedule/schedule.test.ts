import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import type { FailureReason } from '../../../common/jobs/failure-reasons';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { closeDatabase, getDb } from '../storage/database';
import { writebackJobTerminal, writebackStepError } from './schedule-writeback';
import {
  createBulk,
  listSchedules,
  markDone,
  markError,
  markFiring,
  reconcileSubmitted,
  reschedule,
  snoozeSchedules,
  stampScheduleJobId,
} from './scheduled-submissions';
import {
  getHistoryByAgency,
  getRecentLimitHits,
  insertSubmissionHistory,
  type NewHistoryRecord,
} from './submission-history';

beforeEach(() => void openMemoryDatabase());
afterEach(closeDatabase);

const FILE = '/w/Trip/a.jpg';
const [NOON, LATER] = ['2026-08-15 12:00', '2026-08-16 08:30'];
const key = { filePath: FILE, agency: 'adobe' };
const row = () => listSchedules()[0];

function submit(table: string, path: string, at = '2026-08-15 10:00:00'): void {
  getDb()
    .prepare(`INSERT INTO ${table}_submissions (file_path, status, submitted_at) VALUES (?, 'submitted', ?)`)
    .run(path, at);
}

function record(fields: Partial<NewHistoryRecord>): void {
  const at = '2026-08-15T10:00:00.000Z';
  const counts = { file_count: 1, submitted: 0, failed: 0, skipped: 0 };
  const defaults = { agency: 'adobe', batch_type: 'photo', folder: '/w', started_at: at, completed_at: at };
  insertSubmissionHistory({ ...defaults, ...counts, ...fields });
}

describe('the rows', () => {
  const changes = {
    markFiring: () => markFiring([key]),
    markDone: () => markDone([key]),
    markError: () => markError([key], 'why'),
    reschedule: () => reschedule([key], LATER),
  };

  it.each([
    ['markFiring', 'firing', ['pending', 'error']],
    ['markDone', 'done', ['pending', 'firing', 'error']],
    ['markError', 'error', ['firing']],
    ['reschedule', 'pending', ['pending', 'snoozed', 'done', 'error', 'cancelled']],
  ] as const)('%s makes %s only of %j, and lets go of the job', (change, to, from: readonly string[]) => {
    createBulk({ filePaths: [FILE], agency: 'adobe', scheduledAt: NOON });
    for (const status of ['pending', 'firing', 'snoozed', 'done', 'error', 'cancelled']) {
      getDb().prepare(`UPDATE scheduled_submissions SET status = ?, job_id = 'old'`).run(status);
      const allowed = from.includes(status);
      expect(changes[change]()).toEqual(allowed ? [key] : []);
      expect(row()).toMatchObject(allowed ? { status: to, job_id: null } : { status, job_id: 'old' });
    }
  });

  it('matches a key in other letter case, not with other separators, and claims it once', () => {
    createBulk({ filePaths: [FILE], agency: 'adobe', scheduledAt: NOON });
    const [upper, slanted] = [FILE.toUpperCase(), FILE.replaceAll('/', '\\')];
    const claimed = markFiring([slanted, upper, FILE].map((filePath) => ({ filePath, agency: 'adobe' })));
    expect(claimed).toEqual([{ filePath: upper, agency: 'adobe' }]);
  });

  it('schedules nothing that this agency has', () => {
    submit('shutter', FILE.toUpperCase());
    expect(createBulk({ filePaths: [FILE], agency: 'shutterstock', scheduledAt: NOON })).toBe(0);
    expect(createBulk({ filePaths: [FILE], agency: 'getty', scheduledAt: NOON })).toBe(1);
  });

  it('heals a failed row whose file arrived, but leaves a firing one to its job', () => {
    createBulk({ filePaths: [FILE], agency: 'adobe', scheduledAt: NOON });
    markFiring([key]);
    submit('adobe', FILE);
    reconcileSubmitted();
    expect(row()?.status).toBe('firing');
    markError([key], 'lost');
    reconcileSubmitted();
    expect(row()).toMatchObject({ status: 'done', last_error: null });
  });

  it('only reads where nothing is to change, for another program may hold the index', () => {
    createBulk({ filePaths: [FILE], agency: 'adobe', scheduledAt: NOON });
    getDb().pragma('query_only = ON');
    expect(reconcileSubmitted).not.toThrow();
    getDb().pragma('query_only = OFF');
  });

  it('lets go of what was done long ago, but not of what was due then', () => {
    const filePaths = ['done', 'today', 'missed'].map((name) => `/w/${name}.jpg`);
    createBulk({ filePaths, agency: 'adobe', scheduledAt: '2020-01-01 12:00' });
    markDone([{ filePath: filePaths[0]!, agency: 'adobe' }]);
    getDb().exec(`UPDATE scheduled_submissions SET updated_at = datetime('now', '-91 days')`);
    submit('adobe', filePaths[1]!);
    for (const _ of [1, 2]) reconcileSubmitted();
    expect(listSchedules().map((left) => [left.file_path, left.status])).toEqual([
      ['/w/today.jpg', 'done'],
      ['/w/missed.jpg', 'pending'],
    ]);
  });
});

describe('the end of a job', () => {
  function fire(agency = 'adobe', options = {}): void {
    getDb()
      .prepare(
        `INSERT INTO jobs (id, intent, agency, folder, status, options, total_files, created_at, updated_at)
         VALUES ('job', 'submit-only', ?, '/w', 'running', ?, 1, ?, 0)`,
      )
      .run(agency, JSON.stringify(options), Date.parse('2026-08-15T09:00:00Z'));
    createBulk({ filePaths: [FILE], agency, scheduledAt: NOON });
    stampScheduleJobId('job', markFiring([{ filePath: FILE, agency }]));
  }
  const failed = (reason?: FailureReason) => ({
    failed_files: [FILE],
    failure_reasons: reason && { [FILE]: reason },
  });
  const held = { deferred_files: [FILE] };
  const payment = { [FILE]: { kind: 'payment-not-set-up' } } as const;

  it.each<[string, Partial<NewHistoryRecord>[], string]>([
    ['nothing known', [], 'Submission failed'],
    ['held after an older failure', [failed(), { ...held, error: 'of others' }], 'Weekly limit reached'],
    ['in both lists', [{ ...held, ...failed(), error: 'refused' }], 'refused'],
    ['held for payment', [{ ...held, failure_reasons: payment }], 'no payment method'],
    ['payment is no failure', [{ ...failed(), failure_reasons: payment, error: 'own' }], 'own'],
    ['a kind without words', [{ ...failed({ kind: 'unavailable' }), limit_hit: true }], 'Weekly limit'],
    [
      'a rule',
      [failed({ kind: 'blocked', rules: [{ rule: 'too-few-keywords', count: 3 }] })],
      'Only 3 keyword(s)',
    ],
    [
      'a character',
      [failed({ kind: 'blocked', rules: [{ rule: 'illegal-characters', detail: '&' }] })],
      '"&"',
    ],
    ['a bare name', [{ failed_files: ['A.JPG'], error: 'by name' }], 'by name'],
    ['a namesake', [{ failed_files: ['/other/a.jpg'], error: 'not mine' }], 'Submission failed'],
    ['not reached behind the limit', [{ limit_hit: true }], 'Weekly limit reached'],
    [
      'a limit before the job',
      [{ limit_hit: true, completed_at: '2026-08-15 08:59:59' }],
      'Submission failed',
    ],
    ['a limit that ends no run', [{ agency: 'shutterstock', limit_hit: true }], 'Submission failed'],
    ['held early in a long run', [held, ...Array(25).fill({})], 'Weekly limit reached'],
  ])('%s', (_, records, sentence) => {
    fire(records[0]?.agency);
    records.forEach(record);
    expect(writebackJobTerminal('job', 'done')).toBe(1);
    expect(row()).toMatchObject({
      status: 'error',
      job_id: null,
      last_error: expect.stringContaining(sentence),
    });
  });

  it("gives a step's error to all but the submitted and the held", () => {
    fire();
    const others = ['/w/held.jpg', '/w/sent.jpg'];
    createBulk({ filePaths: others, agency: 'adobe', scheduledAt: LATER });
    stampScheduleJobId('job', markFiring(others.map((filePath) => ({ filePath, agency: 'adobe' }))));
    submit('adobe', '/w/sent.jpg');
    record({ deferred_files: ['/w/held.jpg'], limit_hit: true });
    writebackStepError('job', 'Sign-in expired');
    expect(
      Object.fromEntries(listSchedules().map((one) => [one.file_path, one.last_error ?? one.status])),
    ).toEqual({
      [FILE]: 'Sign-in expired',
      '/w/held.jpg': 'Weekly limit reached',
      '/w/sent.jpg': 'done',
    });
  });

  it.each([
    ['done', 'Uploaded but not submitted'],
    ['error', 'Submission failed'],
    ['stopped', 'Stopped before completion — Submit now to retry'],
  ] as const)('a dry run that ends %s', (kind, sentence) => {
    fire('adobe', { dryRun: true });
    writebackJobTerminal('job', kind);
    expect(row()?.last_error).toBe(sentence);
  });

  it('ends the rows even when the history is damaged', () => {
    fire();
    record({});
    getDb().exec(
      `UPDATE submission_history SET failed_files = '[1,', deferred_files = '{}', failure_reasons = '[]'`,
    );
    expect(writebackJobTerminal('job', 'done')).toBe(1);
  });

  it('keeps the first job of a row, and what the user has made of the row since', () => {
    fire();
    expect(stampScheduleJobId('second', [key])).toBe(0);
    expect(writebackJobTerminal('second', 'done')).toBe(0);
    snoozeSchedules([key]);
    expect(writebackJobTerminal('job', 'done')).toBe(0);
    markFiring(reschedule([key], LATER));
    expect(writebackJobTerminal('job', 'done')).toBe(0);
  });
});

describe('the history', () => {
  it('tells an empty list from none, and stores other emptiness as NULL', () => {
    record({ failed_files: [], log: '', failure_reasons: {}, limit_hit: false });
    expect(getHistoryByAgency('adobe')).toMatchObject([
      { failed_files: '[]', deferred_files: null, log: null, failure_reasons: null, limit_hit: null },
    ]);
  });

  const NOW = new Date('2026-08-15T04:30:00Z');
  const ago = (hours: number) => new Date(NOW.getTime() - hours * 3_600_000).toISOString();
  const hit = (completed_at: string, more = {}) => ({ completed_at, limit_hit: true, ...more });

  it.each<[string, Partial<NewHistoryRecord>[], string[]]>([
    ['within the week', [hit(ago(167))], [ago(167)]],
    ['older', [hit(ago(169))], []],
    ['cleared', [hit(ago(5)), { completed_at: ago(4), submitted: 3 }], []],
    [
      'an earlier submit confirmed since',
      [hit(ago(5)), { completed_at: ago(4), submitted: 3, duration_ms: 0 }],
      [ago(5)],
    ],
    ['nothing submitted since', [hit(ago(5)), { completed_at: ago(4) }], [ago(5)]],
    [
      'only uploaded since',
      [hit(ago(5)), { completed_at: ago(4), submitted: 3, error: 'Uploaded but not submitted' }],
      [ago(5)],
    ],
    ['limited again', [hit(ago(5)), hit(ago(4), { submitted: 3, batch_type: 'ai' })], [ago(4)]],
    ['two forms of time', [hit('2026-08-15 03:30:00'), hit(ago(2))], [ago(1)]],
  ])("Adobe Stock's limit: %s", (_, records, times) => {
    records.forEach(record);
    expect(getRecentLimitHits('adobe', NOW)).toEqual(times.map((at) => ({ mediaType: null, at })));
  });

  it("Shutterstock's limit lasts until its midnight, or a later submission of that media type", () => {
    const standing = () => getRecentLimitHits('shutterstock', NOW).map(({ mediaType }) => mediaType);
    record(hit('2026-08-15T03:59:00.000Z', { agency: 'shutterstock', batch_type: 'video' }));
    expect(standing()).toEqual([]);
    record(hit('2026-08-15T04:01:00.000Z', { agency: 'shutterstock', batch_type: 'video' }));
    record(hit('2026-08-15T04:02:00.500Z', { agency: 'shutterstock' }));
    submit('shutter', '/w/own.jpg', '2026-08-15 04:02:00');
    expect(standing()).toEqual(['photo', 'video']);
    submit('shutter', '/w/b.MOV', '2026-08-15 04:02:01');
    expect(standing()).toEqual(['photo']);
  });
});
