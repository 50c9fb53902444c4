import type {
  DreamstimeCsvEntry,
  DreamstimeCsvStatus,
  DreamstimeSummary,
} from '../../../common/agencies/deliveries/dreamstime';
import type { RunMode, RunOutcome } from '../../../common/agencies/deliveries/untracked';
import { countOf, listNames } from '../core/run-voice';
import { filesWere, itOrThem } from '../core/untracked/voice';

/* How a run's end is judged, and told in English. The page words the same summary in the user's language. */

const REMINDER =
  'Files Dreamstime accepted appear in Uploads — check that titles and keywords are filled before you submit.';
const APPLY_CAVEAT =
  'If these files were not uploaded first, nothing was filled — Dreamstime does not report this.';

export function emptyDreamstimeSummary(mode: RunMode, selected: number): DreamstimeSummary {
  return {
    mode,
    selected,
    sent: [],
    alreadyInFtp: [],
    markedUploaded: [],
    unsupported: [],
    failed: [],
    notSent: [],
    untitled: [],
    pending: [],
    gate: null,
    csvs: [],
    builderWarnings: [],
    builderSkipped: [],
    stopped: false,
  };
}

export function buildDreamstimeResult(summary: DreamstimeSummary) {
  const sentences = [
    ...fileLines(summary),
    ...endLines(summary),
    ...summary.csvs.map(csvLine),
    ...summary.builderWarnings,
  ];
  if (reached(summary) > 0 || hasCsv(summary, 'delivered')) sentences.push(REMINDER);
  if (summary.mode === 'apply-only') sentences.push(APPLY_CAVEAT);
  return { outcome: dreamstimeOutcome(summary), summary, message: sentences.join(' ') };
}

function dreamstimeOutcome(summary: DreamstimeSummary): RunOutcome {
  const { gate, stopped, csvs } = summary;
  if (summary.csvError !== undefined) return 'failed';
  // Never "ok": Dreamstime does not tell whether it knew the files.
  if (summary.mode === 'apply-only')
    return hasCsv(summary, 'delivered', 'sent-unconfirmed') ? 'warning' : 'failed';
  if (reached(summary) === 0 || (gate === 'error' && !stopped)) return 'failed';
  if (hasCsv(summary, 'stuck', 'error') && !hasCsv(summary, 'delivered')) return 'failed';

  const { markedUploaded, unsupported, failed, notSent, untitled, pending, builderSkipped } = summary;
  const isWhole =
    !stopped &&
    gate === 'ingested' &&
    reached(summary) === summary.selected &&
    csvs.length > 0 &&
    csvs.every(({ status }) => status === 'delivered') &&
    [markedUploaded, unsupported, failed, notSent, untitled, pending, builderSkipped].every(
      (list) => list.length === 0,
    );
  return isWhole ? 'ok' : 'warning';
}

function reached({ sent, alreadyInFtp, markedUploaded }: DreamstimeSummary): number {
  return sent.length + alreadyInFtp.length + markedUploaded.length;
}

function hasCsv({ csvs }: DreamstimeSummary, ...statuses: DreamstimeCsvStatus[]): boolean {
  return csvs.some(({ status }) => statuses.includes(status));
}

function fileLines(summary: DreamstimeSummary): string[] {
  const { sent, pending } = summary;
  const isUpload = summary.mode === 'upload-apply';
  const about = (names: readonly string[], words: (count: number) => string, advice = '') =>
    names.length > 0 ? [`${words(names.length)}: ${listNames(names)}.${advice}`] : [];
  const sentLine =
    sent.length > 0 ? `Sent ${countOf(sent.length)} to Dreamstime.` : 'No file was sent to Dreamstime.';
  const untitled = isUpload ? 'uploaded without metadata — no title' : 'left out of the CSV — no title';
  const them = itOrThem(pending.length);
  return [
    ...(isUpload ? [sentLine] : []),
    ...about(
      summary.alreadyInFtp,
      (count) =>
        `${filesWere(count)} already uploaded and still being processed by Dreamstime, so not sent again`,
    ),
    ...about(
      summary.markedUploaded,
      (count) => `${countOf(count)} ${count === 1 ? 'is' : 'are'} marked as uploaded, so not sent again`,
      ` Use Clear Uploaded to send ${itOrThem(summary.markedUploaded.length)}.`,
    ),
    ...about(summary.failed, (count) => `${countOf(count)} failed to upload`),
    ...about(summary.notSent, (count) => `${filesWere(count)} not sent because the run was stopped`),
    ...about(summary.unsupported, (count) => `Skipped ${countOf(count)} Dreamstime does not accept here`),
    ...about(summary.untitled, (count) => `${countOf(count)} ${untitled}`),
    ...about(
      pending,
      (count) =>
        `Dreamstime was still processing ${countOf(count)} when the 10-minute wait ended, so the CSV does not cover ${them}`,
      ` Run Apply CSV for ${them} once Dreamstime has finished.`,
    ),
    ...about(
      summary.builderSkipped.map(({ name, reason }) => `${name} (${reason})`),
      (count) => `${filesWere(count)} left out of the CSV`,
    ),
  ];
}

function endLines(summary: DreamstimeSummary): string[] {
  const { csvError, gate } = summary;
  const isUpload = summary.mode === 'upload-apply';
  const stop = summary.stopped ? [stopLine(summary)] : [];
  if (csvError !== undefined) {
    const subject = isUpload ? 'The files were sent, but the' : 'The';
    return [
      `${subject} Dreamstime CSV could not be built or saved (${csvError}). Run Apply CSV to try again.`,
      ...stop,
    ];
  }
  if (summary.stopped) return stop;
  if (gate === 'error') {
    return [
      isUpload
        ? "The files were sent, but Dreamstime's FTP folder could not be read, so no CSV was sent. Run Apply CSV in a few minutes."
        : "Dreamstime's FTP folder could not be read, so no CSV was sent. Run Apply CSV again in a few minutes.",
    ];
  }
  const hasPassed = gate === 'ingested' || gate === 'timeout';
  return hasPassed && summary.csvs.length === 0
    ? ['No CSV was sent, so no titles or keywords were filled.']
    : [];
}

function stopLine(summary: DreamstimeSummary): string {
  const state = csvState(summary);
  if (summary.mode === 'apply-only') {
    return `Stopped; ${state}. Run Apply CSV again once Dreamstime has finished processing the files.`;
  }
  const count = summary.sent.length;
  if (count === 0) return 'Stopped before any file was sent.';
  const [theyAre, them] = [count === 1 ? 'It is' : 'They are', itOrThem(count)];
  return `Stopped after sending ${countOf(count)}; ${state}. ${theyAre} now marked as uploaded, so Upload and apply CSV will skip ${them} — run Apply CSV for ${them} once Dreamstime has finished processing ${them}.`;
}

function csvState(summary: DreamstimeSummary): string {
  if (hasCsv(summary, 'delivered')) return 'a CSV was delivered';
  if (hasCsv(summary, 'sent-unconfirmed')) return 'a CSV was sent but its pickup was not confirmed';
  return 'no CSV was delivered';
}

function csvLine({ kind, localPath, rows, status, attempts }: DreamstimeCsvEntry): string {
  switch (status) {
    case 'delivered':
      return `${kind === 'video' ? 'Video' : 'Image'} CSV sent and picked up by Dreamstime (${countOf(rows)}) — saved at ${localPath}.`;
    case 'aborted':
      return `The ${kind} CSV was not sent because the run was stopped (saved at ${localPath}).`;
    case 'sent-unconfirmed':
      return `The ${kind} CSV was sent, but the run was stopped before Dreamstime's pickup was confirmed — check Uploads (saved at ${localPath}).`;
    default:
      return `The ${kind} CSV was not delivered after ${countOf(attempts, 'attempt')}. It is saved at ${localPath} — run Apply CSV, or upload it with Dreamstime's website uploader.`;
  }
}
