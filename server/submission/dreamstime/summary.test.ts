import { expect, it } from 'vitest';
import type { DreamstimeCsvStatus, DreamstimeSummary } from '../../../common/agencies/deliveries/dreamstime';
import { buildDreamstimeResult, emptyDreamstimeSummary } from './summary';

const csv = (status: DreamstimeCsvStatus) =>
  ({ kind: 'image', localPath: '/s/x.csv', rows: 1, status, attempts: 3 }) as const;
const sentOne = { sent: ['a.jpg'], gate: 'ingested' } satisfies Partial<DreamstimeSummary>;

it.each<[Partial<DreamstimeSummary>, string, string]>([
  [
    { ...sentOne, csvs: [csv('delivered')] },
    'ok',
    'Sent 1 file to Dreamstime. Image CSV sent and picked up by Dreamstime (1 file) — saved at /s/x.csv. Files Dreamstime accepted',
  ],
  [{ ...sentOne, csvs: [csv('delivered'), csv('stuck')] }, 'warning', 'not delivered after 3 attempts.'],
  [{ ...sentOne, untitled: ['a.jpg'] }, 'warning', 'no title: a.jpg. No CSV was sent, so no titles'],
  [
    { ...sentOne, gate: 'error', stopped: true },
    'warning',
    'no CSV was delivered. It is now marked as uploaded',
  ],
  [
    { markedUploaded: ['a.jpg'], gate: 'ingested', csvs: [csv('delivered')] },
    'warning',
    'No file was sent to Dreamstime. 1 file is marked as uploaded, so not sent again: a.jpg. Use Clear Uploaded to send it.',
  ],
  [{ failed: [...'abcdefg'] }, 'failed', '7 files failed to upload: a, b, c, d, e and 2 more.'],
  [{ notSent: ['a.jpg'], stopped: true }, 'failed', 'stopped: a.jpg. Stopped before any file was sent.'],
  [
    { mode: 'apply-only', gate: 'ingested', untitled: ['a.jpg'] },
    'failed',
    '1 file left out of the CSV — no title',
  ],
  [
    { mode: 'apply-only', stopped: true, csvs: [csv('sent-unconfirmed')] },
    'warning',
    'Stopped; a CSV was sent but its pickup was not confirmed.',
  ],
])('judges and words %j', (facts, outcome, text) => {
  const result = buildDreamstimeResult({ ...emptyDreamstimeSummary('upload-apply', 1), ...facts });
  expect(result).toMatchObject({ outcome, message: expect.stringContaining(text) });
});
