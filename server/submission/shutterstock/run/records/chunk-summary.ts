import type { BatchSubmitResult } from '../../portal/batch-result';
import { without } from '../../portal/leftovers/rules';

const DELETE_THEM = "left on the portal — delete them on Shutterstock's Not submitted page";

interface SummaryInput {
  chunkFiles: readonly string[];
  result: BatchSubmitResult;
  uncheckedNames: readonly string[];
}

/** One line that says what became of every file of a chunk. */
export function buildChunkSummary({ chunkFiles, result, uncheckedNames }: SummaryInput): string {
  const { submittedNames, limitedNames: deferred, refusalReason, resolutionIncomplete } = result;
  const { removedFromPortal: removed = [], leftOnPortal = [], sameNameExcluded: sameName = [] } = result;
  const left = without(new Set(leftOnPortal), deferred);
  const stillThere = without(deferred, removed);
  const leftChecked = without(left, uncheckedNames);
  const rest = without(chunkFiles, submittedNames, deferred, removed, left, sameName);
  const notFound = resolutionIncomplete ? [] : without(rest, result.unconfirmedNames ?? []);

  const counts: [number, string][] = [
    [
      deferred.length - stillThere.length,
      'deferred to the next quota window (removed from the portal, will upload again)',
    ],
    [stillThere.length, `deferred to the next quota window (${DELETE_THEM})`],
    [new Set(without(removed, deferred)).size, 'not submitted (cleared from the portal, will upload again)'],
    [leftChecked.length, DELETE_THEM],
    [
      left.length - leftChecked.length,
      'left on the portal unchecked (the same-name check could not be made) — submit or delete them on Shutterstock',
    ],
    [new Set(sameName).size, 'held back — another card on Shutterstock has the same name'],
    [rest.length - notFound.length, 'not confirmed (the confirmation read failed)'],
    [notFound.length, "not submitted (not found on Shutterstock's Not submitted page)"],
  ];
  const parts = counts.filter(([count]) => count > 0).map(([count, text]) => `${count} ${text}`);
  if (refusalReason) parts.push(`reason: ${refusalReason}`);
  return `${[`${result.imagesSubmitted} submitted`, ...parts].join(', ')}.`;
}
