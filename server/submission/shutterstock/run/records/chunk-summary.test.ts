import { expect, it } from 'vitest';
import { type BatchSubmitResult, emptyBatchResult } from '../../portal/batch-result';
import { buildChunkSummary } from './chunk-summary';

it.each<[Partial<BatchSubmitResult>, string]>([
  [
    { limitedNames: ['b'], removedFromPortal: ['b'], leftOnPortal: ['c'] },
    "1 deferred to the next quota window (removed from the portal, will upload again), 1 left on the portal unchecked (the same-name check could not be made) — submit or delete them on Shutterstock, 1 not submitted (not found on Shutterstock's Not submitted page)",
  ],
  [
    { limitedNames: ['b'], leftOnPortal: ['b'], removedFromPortal: ['c'], unconfirmedNames: ['d'] },
    "1 deferred to the next quota window (left on the portal — delete them on Shutterstock's Not submitted page), 1 not submitted (cleared from the portal, will upload again), 1 not confirmed (the confirmation read failed)",
  ],
  [
    { sameNameExcluded: ['b'], resolutionIncomplete: true, refusalReason: 'busy' },
    '1 held back — another card on Shutterstock has the same name, 2 not confirmed (the confirmation read failed), reason: busy',
  ],
])('counts each file once: %j', (fields, rest) => {
  const result = { ...emptyBatchResult(), imagesSubmitted: 1, submittedNames: ['a'], ...fields };
  expect(buildChunkSummary({ chunkFiles: [...'abcd'], result, uncheckedNames: ['c'] })).toBe(
    `1 submitted, ${rest}.`,
  );
});
