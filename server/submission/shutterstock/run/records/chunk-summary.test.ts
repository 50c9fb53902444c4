import { expect, it } from 'vitest';
import type { BatchFile } from '../../portal/batch-files';
import { type BatchSubmitResult, emptyBatchResult } from '../../portal/batch-result';
import { buildChunkSummary } from './chunk-summary';

it.each<[Record<string, Partial<BatchFile>>, Partial<BatchSubmitResult>, string, number?]>([
  [
    { b: { state: 'limited', card: 'removed' }, c: { card: 'left' } },
    {},
    "1 deferred to the next quota window (removed from the portal, will upload again), 1 left on the portal unchecked (the same-name check could not be made) — submit or delete them on Shutterstock, 1 not submitted (not found on Shutterstock's Not submitted page)",
  ],
  [
    { b: { state: 'limited', card: 'left' }, c: { card: 'removed' }, d: { state: 'unconfirmed' } },
    {},
    "1 deferred to the next quota window (left on the portal — delete them on Shutterstock's Not submitted page), 1 not submitted (cleared from the portal, will upload again), 1 not confirmed (the confirmation read failed)",
  ],
  [
    { b: { reason: { kind: 'same-name-on-portal' } } },
    { resolutionIncomplete: true, refusalReason: 'busy.' },
    '1 held back — another card on Shutterstock has the same name, 2 not confirmed (the confirmation read failed), 1 not uploaded, reason: busy',
    1,
  ],
])('counts each file once: %j', (files, fields, rest, notUploaded = 0) => {
  const result = { ...emptyBatchResult([...'abcd']), imagesSubmitted: 1, ...fields };
  for (const [name, file] of Object.entries({ a: { state: 'submitted' }, ...files }))
    Object.assign(result.files.get(name) ?? {}, file);
  expect(buildChunkSummary(result, ['c'], notUploaded)).toBe(`1 submitted, ${rest}.`);
});
