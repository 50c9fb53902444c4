/* Holds what the receivers have against what the program says. */
import { groupBy } from '../../common/group-by';
import type { ScheduledSubmission } from '../../common/jobs/schedule';
import type { EnrichedFile } from '../../common/library/records';
import { idOf } from './library';
import type { Receiver } from './receivers';

/** Each list names files. */
export function audit(
  receiver: Receiver,
  files: readonly EnrichedFile[],
  rows: readonly ScheduledSubmission[],
) {
  // Copies are keyed by the id in their name, as a file may be renamed after it was sent: a copy
  // received as f012.jpg still belongs to the file now called f012_x.jpg.
  const copiesOf = new Map(groupBy(receiver.copies(), ({ name }) => idOf(name)));
  const facts = files.map((file) => {
    const copies = copiesOf.get(idOf(file.name)) ?? [];
    const isDone = rows.some((row) => row.file_path === file.path && row.status === 'done');
    return {
      name: file.name,
      ...receiver.claim(file),
      isDone,
      copies,
      counted: copies.filter((it) => it.counts),
    };
  });
  // Any truthy value holds, so a claim without an id or a verdict skips the check on it.
  const where = (holds: (fact: (typeof facts)[number]) => unknown) =>
    facts.filter(holds).map(({ name }) => name);

  // Only counted copies make a file sent; the others lead to a remark. One file can stand in
  // several lists: claimed as sent under an id but without a counted copy, it is in 'falsely
  // sent', 'wrong id' and 'never sent'.
  return {
    sent: where(({ counted }) => counted.length > 0),
    faults: {
      twice: where(({ counted }) => counted.length > 1),
      'falsely sent': where(({ isSent, isDone, counted }) => (isSent || isDone) && counted.length === 0),
      'wrong id': where(({ isSent, id, counted }) => isSent && id && !counted.some((it) => it.id === id)),
      'wrong verdict': where(
        ({ verdict, counted }) => verdict && !counted.some((it) => it.verdict === verdict),
      ),
      'never sent': where(({ counted }) => counted.length === 0),
    },
    remarks: {
      'sent, not shown so': where(({ isSent, counted }) => !isSent && counted.length > 0),
      'with an unsubmitted copy left': where(({ copies }) => copies.some((it) => !it.counts)),
    },
    verdicts: where(({ verdict }) => verdict).length,
  };
}
