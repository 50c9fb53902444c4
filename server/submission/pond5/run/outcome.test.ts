import { expect, it } from 'vitest';
import type { ApplyCsvResult } from '../portal/apply-csv';
import {
  composePond5Summary,
  pond5ApplyShortfall,
  pond5IngestTimeoutMs,
  pond5SummaryOutcome,
  type SummaryInput,
} from './outcome';

const updated = (count: number | null): ApplyCsvResult => ({
  success: true,
  updated: count,
  dryRunMatches: 2,
});
const DONE = 'Pond5 upload and apply complete: applied metadata to';

it.each<[number, ApplyCsvResult | undefined, Partial<SummaryInput>, string, 'warning' | undefined]>([
  [3, updated(5), {}, `${DONE} 5 clip(s).`, undefined],
  [2, updated(null), {}, `${DONE} 2 clip(s).`, undefined],
  [4, updated(2), {}, '2 not applied: try Apply CSV later. Pond5 updated 2 of 4 clip(s).', 'warning'],
  [
    3,
    { ...updated(null), success: false },
    {},
    '3 not applied: try Apply CSV later. Pond5 updated 0 of 3 clip(s).',
    'warning',
  ],
  [2, updated(2), { failed: ['a.jpg'] }, `${DONE} 2 clip(s). 1 upload(s) failed: a.jpg.`, 'warning'],
  [
    3,
    updated(2),
    { stillProcessing: ['a.mp4'] },
    '1 still processing: Apply CSV later. Applied metadata to 2 clip(s) that Pond5 listed within the 20-minute wait. Pond5 did not apply metadata to 1 listed clip(s) — try Apply CSV later. 1 file(s) uploaded but still being processed by Pond5 — do not re-upload: a.mp4.',
    'warning',
  ],
  [
    2,
    undefined,
    { mode: 'apply-only', notFound: ['a.jpg', 'b.jpg'] },
    'Pond5 apply complete: applied metadata to 0 clip(s). 2 file(s) not found on Pond5 (upload them first): a.jpg, b.jpg.',
    'warning',
  ],
  [
    1,
    updated(1),
    { nameTaken: ['b.jpg'], nameListed: ['c.jpg'], marked: ['d.jpg'] },
    `2 skipped: name in use on Pond5. 1 not sent: marked as uploaded. Clear Uploaded frees it. ${DONE} 1 clip(s). 1 file(s) skipped because another file has that name on Pond5 (rename them, or submit the other first): b.jpg. 1 file(s) skipped because Pond5 lists a clip of that name: c.jpg. If it is the same file, mark it as uploaded to Pond5, then use Apply CSV; else rename this one. 1 file(s) marked as uploaded, so not sent again (Apply CSV once Pond5 lists them; if it never does, use Clear Uploaded to send them): d.jpg.`,
    'warning',
  ],
  [
    0,
    undefined,
    { heldBack: ['a.jpg'] },
    `1 not sent: look on Pond5 first. ${DONE} 0 clip(s). 1 file(s) not sent, since an earlier upload may have brought them to Pond5, perhaps under a former name (mark as uploaded what you have submitted there, and send the others again later): a.jpg.`,
    'warning',
  ],
])('words %i rows with %j and %j', (rowsSent, result, given, text, outcome) => {
  const shortfall = pond5ApplyShortfall({ rowsSent, notFoundInRows: given.notFound?.length ?? 0, result });
  const lists = { stillProcessing: [], notFound: [], failed: [], raw: [], withoutTexts: [] };
  const skipped = { heldBack: [], nameTaken: [], nameListed: [], marked: [] };
  const input: SummaryInput = {
    mode: 'upload-apply',
    shortfall,
    waitMin: 20,
    ...lists,
    ...skipped,
    ...given,
  };
  expect([composePond5Summary(input), pond5SummaryOutcome(input)]).toEqual([text, outcome]);
});

it('waits longer for a batch with a video', () => {
  expect([['a.jpg', 'B.MOV'], ['a.jpg']].map(pond5IngestTimeoutMs)).toEqual([1_200_000, 300_000]);
});
