/* What the end of a run says. A text that asks for something begins with it: the card shows only its first words. */
import { isVideoFile } from '../../../services/sources/scanner';
import { itOrThem } from '../../core/untracked/voice';
import type { ApplyCsvResult } from '../portal/apply-csv';
import type { Pond5Run } from './run-state';

const POND5_INGEST_TIMEOUT_MS = 300_000;
const POND5_VIDEO_INGEST_TIMEOUT_MS = 1_200_000;

export interface Shortfall {
  expected: number;
  applied: number;
  notApplied: number;
}

export interface SummaryInput {
  mode: 'upload-apply' | 'apply-only';
  shortfall: Shortfall;
  /** Transferred, but not listed when the wait ended. */
  stillProcessing: readonly string[];
  waitMin: number;
  notFound: readonly string[];
  failed: readonly string[];
  /** Pond5 may have them from an earlier upload. */
  heldBack: readonly string[];
  /** Another file has their name on Pond5. */
  nameTaken: readonly string[];
  /** Pond5 lists a clip of their name that is not known to be theirs. */
  nameListed: readonly string[];
  /** Marked as uploaded, and listed no more. */
  marked: readonly string[];
  raw: readonly string[];
  /** Have no metadata, and so were not sent either. */
  withoutTexts: readonly string[];
}

const SKIPPED = ['heldBack', 'nameTaken', 'nameListed', 'marked', 'raw', 'withoutTexts'] as const;
const LEFTOVERS = [...SKIPPED, 'stillProcessing', 'failed', 'notFound'] as const;

type Skipped = Pick<SummaryInput, (typeof SKIPPED)[number]>;

export const RUN_STOPPED = 'Pond5 run stopped.';

/** Who renames a file that was sent, sends it a second time. */
export const LISTED_ADVICE =
  'If it is the same file, mark it as uploaded to Pond5, then use Apply CSV; else rename this one.';

export function pond5IngestTimeoutMs(names: readonly string[]): number {
  return names.some((name) => isVideoFile(name)) ? POND5_VIDEO_INGEST_TIMEOUT_MS : POND5_INGEST_TIMEOUT_MS;
}

/** A name that two clips bear updates both, so more may be applied than was expected. */
export function pond5ApplyShortfall({
  rowsSent,
  notFoundInRows,
  result,
}: {
  rowsSent: number;
  notFoundInRows: number;
  result?: ApplyCsvResult;
}): Shortfall {
  const expected = Math.max(0, rowsSent - notFoundInRows);
  const applied = result?.success ? (result.updated ?? result.dryRunMatches) : 0;
  return { expected, applied, notApplied: result ? Math.max(0, expected - applied) : 0 };
}

export function composePond5Summary(input: SummaryInput): string {
  return unsentOpener(input) + applyText(input) + failedUploadNote(input.failed) + skippedNotes(input);
}

export function stoppedText({ sent, heldBack }: Pick<Pond5Run, 'sent' | 'heldBack'>): string {
  return [
    RUN_STOPPED,
    note(sent, 'file(s) sent (Apply CSV adds missing texts once Pond5 lists them)'),
    heldBackNote(heldBack),
  ].join('');
}

export function pond5SummaryOutcome(input: SummaryInput): 'warning' | undefined {
  const hasLeftovers = LEFTOVERS.some((name) => input[name].length > 0);
  return input.shortfall.notApplied > 0 || hasLeftovers ? 'warning' : undefined;
}

export function stillProcessingNote(names: readonly string[]): string {
  return note(names, 'file(s) uploaded but still being processed by Pond5 — do not re-upload');
}

export function failedUploadNote(names: readonly string[]): string {
  return note(names, 'upload(s) failed');
}

export function skippedNotes(skipped: Skipped): string {
  const listed = note(skipped.nameListed, 'file(s) skipped because Pond5 lists a clip of that name');
  return [
    heldBackNote(skipped.heldBack),
    note(
      skipped.nameTaken,
      'file(s) skipped because another file has that name on Pond5 (rename them, or submit the other first)',
    ),
    listed && `${listed} ${LISTED_ADVICE}`,
    note(
      skipped.marked,
      'file(s) marked as uploaded, so not sent again (Apply CSV once Pond5 lists them; if it never does, use Clear Uploaded to send them)',
    ),
    rawNote(skipped.raw),
    note(
      skipped.withoutTexts,
      'file(s) skipped because they have no title, description or keywords (add some, then run again)',
    ),
  ].join('');
}

/** The next run may send them, so this one has to say that they may be there. */
function heldBackNote(names: readonly string[]): string {
  return note(
    names,
    'file(s) not sent, since an earlier upload may have brought them to Pond5, perhaps under a former name (mark as uploaded what you have submitted there, and send the others again later)',
  );
}

export function rawNote(names: readonly string[]): string {
  return note(names, 'raw file(s) skipped, which Pond5 does not accept');
}

export function onlyRawText(names: readonly string[]): string {
  return `Nothing was sent to Pond5.${rawNote(names)}`;
}

/** For a run none of whose files has any metadata. */
export function nothingToApplyText(names: readonly string[]): string {
  return `${names.length} skipped: no metadata to apply. Nothing was sent to Pond5 — add a title, a description or keywords, then run again.`;
}

function unsentOpener({
  heldBack,
  nameTaken,
  nameListed,
  marked: { length: marked },
  withoutTexts,
}: SummaryInput): string {
  const namesakes = nameTaken.length + nameListed.length;
  return [
    heldBack.length > 0 ? `${heldBack.length} not sent: look on Pond5 first. ` : '',
    namesakes > 0 ? `${namesakes} skipped: name in use on Pond5. ` : '',
    marked > 0 ? `${marked} not sent: marked as uploaded. Clear Uploaded frees ${itOrThem(marked)}. ` : '',
    withoutTexts.length > 0 ? `${withoutTexts.length} skipped: no metadata. ` : '',
  ].join('');
}

function applyText({ mode, shortfall, stillProcessing, waitMin, notFound }: SummaryInput): string {
  const { expected, applied, notApplied } = shortfall;
  const opener = (whenWhole: string) =>
    notApplied > 0
      ? `${notAppliedOpener(notApplied)} Pond5 updated ${applied} of ${expected} clip(s).`
      : `${whenWhole}: applied metadata to ${applied} clip(s).`;
  if (mode === 'apply-only') {
    return opener('Pond5 apply complete') + note(notFound, 'file(s) not found on Pond5 (upload them first)');
  }
  if (stillProcessing.length === 0) return opener('Pond5 upload and apply complete');
  return [
    `${stillProcessing.length} still processing: Apply CSV later.`,
    ` Applied metadata to ${applied} clip(s) that Pond5 listed within the ${waitMin}-minute wait.`,
    notApplied > 0
      ? ` Pond5 did not apply metadata to ${notApplied} listed clip(s) — try Apply CSV later.`
      : '',
    stillProcessingNote(stillProcessing),
  ].join('');
}

function notAppliedOpener(count: number): string {
  return `${count} not applied: try Apply CSV later.`;
}

function note(names: readonly string[], what: string): string {
  return names.length > 0 ? ` ${names.length} ${what}: ${names.join(', ')}.` : '';
}
