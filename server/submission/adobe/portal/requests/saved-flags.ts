/* Whether a save has taken. A file whose content type did not is never sent for moderation. */
import type { AdobeContentTypeFlags } from '../content-flags';
import { rowsOf } from './list-entries';

const FLAGS = ['isGenTech', 'isGenTechPropertyRelease', 'isIllustrative', 'contentType'] as const;
const MISMATCHES_NAMED = 5;

interface SentFlags extends AdobeContentTypeFlags {
  id: number;
  deliveredName: string;
}

interface AdobeSavedFlagMismatch {
  deliveredName: string;
  field: 'listed' | (typeof FLAGS)[number];
  intended: string;
  observed: string;
}

/** What the list does not show counts as wrong. */
export function compareAdobeSavedFlags(body: unknown, sent: readonly SentFlags[]): AdobeSavedFlagMismatch[] {
  const rows = new Map(rowsOf(body).map((row) => [row.id, row]));
  return sent.flatMap((record): AdobeSavedFlagMismatch[] => {
    const { deliveredName } = record;
    const row = rows.get(record.id);
    if (!row) return [{ deliveredName, field: 'listed', intended: 'present', observed: 'absent' }];
    return FLAGS.filter((field) => record[field] !== undefined && record[field] !== row[field]).map(
      (field) => ({
        deliveredName,
        field,
        intended: String(record[field]),
        observed: field in row ? String(row[field]) : 'absent',
      }),
    );
  });
}

export function describeAdobeMismatches(mismatches: readonly AdobeSavedFlagMismatch[]): string {
  const named = mismatches
    .slice(0, MISMATCHES_NAMED)
    .map(
      ({ deliveredName, field, intended, observed }) =>
        `${deliveredName} ${field}: sent ${intended}, Adobe reports ${observed}`,
    );
  if (mismatches.length > MISMATCHES_NAMED) named.push(`and ${mismatches.length - MISMATCHES_NAMED} more`);
  return `Adobe's saved values do not match what was sent for ${mismatches.length} field(s), so the batch was not sent for moderation. ${named.join('; ')}`;
}
