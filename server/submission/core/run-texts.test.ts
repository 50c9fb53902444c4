import { expect, it } from 'vitest';
import type { FailureReason } from '../../../common/jobs/failure-reasons';
import { describeFailureForFeed, forManualSubmit, summariseExclusions } from './failure-reason-text';
import { createRunLog } from './run-log';
import { emitFile, emitStage, listNames } from './run-voice';

it('keeps the start and the end of a long narration, at the times of its events', () => {
  const log = createRunLog();
  emitFile(log.record, 'a.jpg', 'error', { error: 'no narration' });
  emitStage(log.record, 'scanning', '');
  const timestamp = new Date(2026, 7, 15, 9, 5, 1).getTime();
  for (let line = 1; line < 2100; line += 1) {
    log.record({ type: 'pipeline:browser-status', message: `line ${line}`, timestamp });
  }
  log.record({ type: 'pipeline:error', error: 'the end', stage: 'error', timestamp });
  const lines = log.text().split('\n');
  expect([lines[0], ...lines.slice(499, 502), ...lines.slice(2000)]).toEqual([
    '[09:05:01] line 1',
    '[09:05:01] line 500',
    '… 100 lines elided …',
    '[09:05:01] line 601',
    '[09:05:01] the end',
  ]);
});

it.each<[FailureReason, string]>([
  [{ kind: 'earlier-same-name-may-arrive' }, 'processed by, the agency —'],
  [
    { kind: 'blocked', rules: [{ rule: 'too-many-keywords', count: 63 }, { rule: 'no-category' }] },
    '63 keywords',
  ],
  [{ kind: 'blocked', rules: [] }, 'will not accept this file'],
  [{ kind: 'metadata-excluded', detail: 'Own words' }, 'Own words'],
  [{ kind: 'no-keywords' }, 'Reason unavailable'],
])('words %j', (reason, words) => {
  expect(describeFailureForFeed(reason, '')).toContain(words);
});

it('names few files and counts many', () => {
  const sharing = (reason: string, names: string) => [...names].map((name) => ({ name, reason }));
  expect(summariseExclusions(sharing('R', 'a'))).toBe('1 file cannot be submitted — a: R');
  expect(summariseExclusions([...sharing('R', 'abc'), ...sharing('S', 'vwxyz'), ...sharing('R', 'd')])).toBe(
    '9 files cannot be submitted — a, b, c, d: R; 5 files: S',
  );
  expect(forManualSubmit(summariseExclusions([]))).toBe('');
  expect(listNames([...'abcdefg'])).toBe('a, b, c, d, e and 2 more');
});
