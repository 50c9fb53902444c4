import { type BatchFile, hasNamesake } from '../../portal/batch-files';
import type { BatchSubmitResult } from '../../portal/batch-result';

const DELETE_THEM = "left on the portal — delete them on Shutterstock's Not submitted page";

/** In the order in which they are told. */
const ENDS = {
  forUser: 'left on the portal for you to complete and submit',
  limitedRemoved: 'deferred to the next quota window (removed from the portal, will upload again)',
  limited: `deferred to the next quota window (${DELETE_THEM})`,
  removed: 'not submitted (cleared from the portal, will upload again)',
  left: DELETE_THEM,
  leftUnchecked:
    'left on the portal unchecked (the same-name check could not be made) — submit or delete them on Shutterstock',
  hasNamesake: 'held back — another card on Shutterstock has the same name',
  unconfirmed: 'not confirmed (the confirmation read failed)',
  notFound: "not submitted (not found on Shutterstock's Not submitted page)",
};

/** One line that says what became of every file of a chunk. The result lacks those that were not uploaded. */
export function buildChunkSummary(
  result: BatchSubmitResult,
  uncheckedNames: readonly string[],
  notUploaded: number,
): string {
  const { files, refusalReason, resolutionIncomplete } = result;
  const endOf = (file: BatchFile, isUnchecked: boolean): keyof typeof ENDS | 'submitted' => {
    const { state, card } = file;
    if (state === 'submitted') return 'submitted';
    if (file.isForUser) return 'forUser';
    if (state === 'limited') return card === 'removed' ? 'limitedRemoved' : 'limited';
    if (card === 'removed') return 'removed';
    if (card === 'left') return isUnchecked ? 'leftUnchecked' : 'left';
    if (state === 'unconfirmed') return 'unconfirmed';
    if (hasNamesake(file)) return 'hasNamesake';
    return resolutionIncomplete ? 'unconfirmed' : 'notFound';
  };
  const ends = [...files].map(([name, file]) => endOf(file, uncheckedNames.includes(name)));
  const parts = Object.entries(ENDS).flatMap(([end, text]) => {
    const count = ends.filter((one) => one === end).length;
    return count > 0 ? `${count} ${text}` : [];
  });
  if (notUploaded > 0) parts.push(`${notUploaded} not uploaded`);
  if (refusalReason) parts.push(`reason: ${refusalReason.replace(/\.$/, '')}`);
  return `${[`${result.imagesSubmitted} submitted`, ...parts].join(', ')}.`;
}
