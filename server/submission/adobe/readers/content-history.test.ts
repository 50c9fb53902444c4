import { expect, test } from 'vitest';
import { classifyAdobeHistory } from './content-history';

test.each([
  [{ text: '{"status": 5, "cause": "36"}' }, { kind: 'rejected', reason: 'Metadata Issues' }],
  [{ text: '{"status": 5, "cause": 99}' }, { kind: 'rejected', reason: 'Unknown (cause=99)' }],
  [{ text: '{"status": 5, "cause": null}' }, { kind: 'rejected' }],
  [{ text: '{"status": "22"}' }, { kind: 'inReview' }],
  [{ text: '{"status": 3}' }, { kind: 'unknown' }],
  [{ text: '<html>' }, { kind: 'unknown' }],
  [{ status: 403 }, { kind: 'unknown' }],
  [{ status: 0 }, { kind: 'login' }],
  [{ status: 401 }, { kind: 'login' }],
  [{ redirected: true, finalUrl: 'https://example.test/signin' }, { kind: 'login' }],
])('%j is %j', (given, outcome) => {
  const answer = { status: 200, redirected: false, finalUrl: '', text: '{"status": 4}', ...given };
  expect(classifyAdobeHistory(answer)).toEqual(outcome);
});
