/*
 * Turns the final event of a Dreamstime run into the title, tone and detail lines of a card. The
 * tone comes from the event's outcome, while the title and lines come from the run's lists, its
 * gate and its CSV entries. Lines that do not apply are falsy and get filtered out. The title is a
 * lead with at most one issue, the first that applies in an ordered list; the details tell the
 * rest. An event without a run shows its bare message.
 */
import type { DreamstimeSummary } from '../../../../common/agencies/deliveries/dreamstime';
import type { Translate } from '../../../lib/text/i18n';
import { NO_DETAILS, type RunSummary } from '../run-end';
import { someNames, textsUnder, toneOfOutcome } from './summary-words';

interface FinalEvent {
  message: string;
  outcome?: string;
  dreamstime?: DreamstimeSummary;
}

type Csv = DreamstimeSummary['csvs'][number];

export function formatDreamstimeSummary(
  t: Translate,
  { message, outcome, dreamstime: run }: FinalEvent,
): RunSummary {
  const tone = toneOfOutcome(outcome);
  if (!run) return { text: message, tone, details: NO_DETAILS };
  const word = textsUnder(t, 'dreamstime.summary');
  // The order here is the order on the card. The reminder needs files that are there or a
  // delivered CSV, while the caveat closes each apply-only summary, however the run went.
  const details = [
    ...fileLines(word, run),
    run.csvError && word(isUpload(run) ? 'csvErrorUpload' : 'csvErrorApply', { reason: run.csvError }),
    endLine(word, run),
    ...run.csvs.map((csv) => csvLine(word, csv)),
    ...run.builderWarnings.map((warning) => warningLine(word, warning)),
    (hasFilesThere(run) || hasCsv(run, 'delivered')) && word('reminder'),
    !isUpload(run) && word('applyCaveat'),
  ];
  return { text: titleOf(word, run), tone, details: details.filter(isLine) };
}

type MaybeLine = string | false | null | undefined;

/**
 * Narrows the type for the filter, and drops an empty text along with false, null and undefined.
 */
const isLine = (line: MaybeLine): line is string => Boolean(line);
const isUpload = ({ mode }: DreamstimeSummary) => mode === 'upload-apply';
/**
 * Files already in FTP or marked as uploaded count like those sent now, so a run that sent nothing
 * can still bring the reminder.
 */
const hasFilesThere = ({ sent, alreadyInFtp, markedUploaded }: DreamstimeSummary) =>
  sent.length + alreadyInFtp.length + markedUploaded.length > 0;
const hasCsv = ({ csvs }: DreamstimeSummary, ...statuses: Csv['status'][]) =>
  csvs.some(({ status }) => statuses.includes(status));

/**
 * Only an upload opens with the sent files, and it says so even when there were none. The other
 * lists stay silent when empty. The items of builderSkipped are worded with their reasons first
 * and then listed as if they were names.
 */
function fileLines(word: Translate, run: DreamstimeSummary): MaybeLine[] {
  const listed = (key: string, names: readonly string[]) =>
    names.length > 0 && word(key, { count: names.length, names: someNames(word, names) });
  return [
    isUpload(run) && (run.sent.length > 0 ? word('sent', { count: run.sent.length }) : word('sentNone')),
    listed('alreadyInFtp', run.alreadyInFtp),
    listed('markedUploaded', run.markedUploaded),
    listed('failed', run.failed),
    listed('notSent', run.notSent),
    listed('unsupported', run.unsupported),
    listed(isUpload(run) ? 'untitledUploaded' : 'untitledExcluded', run.untitled),
    listed('pending', run.pending),
    listed(
      'builderSkipped',
      run.builderSkipped.map(({ name, reason }) => word('builderSkippedItem', { name, reason })),
    ),
  ];
}

/**
 * Gives at most one line. A stop comes first, then a gate error, then the lack of a CSV. A
 * csvError silences the last two, because formatDreamstimeSummary already has a line for it.
 */
function endLine(word: Translate, run: DreamstimeSummary): MaybeLine {
  if (run.stopped) {
    const csvState = word(csvStateKey(run));
    if (!isUpload(run)) return word('stoppedApplyOnly', { csvState });
    const count = run.sent.length;
    return count === 0 ? word('stoppedBeforeSend') : word('stoppedAfterSend', { count, csvState });
  }
  if (run.csvError || !run.gate) return null;
  if (run.gate === 'error') return word(isUpload(run) ? 'gateErrorUpload' : 'gateErrorApply');
  return run.csvs.length === 0 && word('noCsv');
}

/**
 * Delivered outranks unconfirmed: with one CSV of each status, the stop line speaks of the
 * delivered one.
 */
function csvStateKey(run: DreamstimeSummary): string {
  if (hasCsv(run, 'delivered')) return 'csvStateDelivered';
  return hasCsv(run, 'sent-unconfirmed') ? 'csvStateUnconfirmed' : 'csvStateNone';
}

/**
 * A status without a branch here is told as not delivered. Mind `count`: it means the rows in a
 * delivered line, but the attempts in an undelivered one.
 */
function csvLine(word: Translate, { kind, status, rows, attempts, localPath }: Csv): string {
  const values = { kind: word(kind === 'video' ? 'kindVideo' : 'kindImage'), path: localPath };
  if (status === 'delivered') return word('csvDelivered', { ...values, count: rows });
  if (status === 'aborted') return word('csvAborted', values);
  if (status === 'sent-unconfirmed') return word('csvSentUnconfirmed', values);
  return word('csvNotDelivered', { ...values, count: attempts });
}

/** The builder speaks English; its one frequent warning is worth translating. */
function warningLine(word: Translate, warning: string): string {
  // From "3 files had no category: a, b" this takes "3" and leaves the names out. When nothing
  // matches, the empty array makes count undefined and the warning is shown as it came.
  const [, count] = /^\s*(\d+)\s+files?\s+had\s+no\s+category\b/i.exec(warning) ?? [];
  return count ? word('noCategory', { count: Number(count) }) : warning;
}

function titleOf(word: Translate, run: DreamstimeSummary): string {
  // In an apply-only run an unsaved CSV is the whole title. An upload has it among the issues,
  // behind the lead about its files.
  if (!isUpload(run) && run.csvError) return word('titleCsvNotSaved');
  const [lead, issues] = isUpload(run) ? uploadTitle(word, run) : applyTitle(word, run);
  const issue = issues.find(isLine);
  return issue ? word('titleJoin', { lead, issue }) : lead;
}

/** The issues stand in the order of their weight; only the first is told. */
type Title = [lead: string, issues: MaybeLine[]];

/**
 * An empty list gives false, which the search for the first issue passes over.
 */
function counted(word: Translate, key: string, { length: count }: readonly unknown[]): MaybeLine {
  return count > 0 && word(key, { count });
}

/**
 * With 2 of 5 sent, 3 failed and 1 untitled, the lead tells 2 of 5 and the issue tells the 3
 * failed. The untitled file is left to the details.
 */
function uploadTitle(word: Translate, run: DreamstimeSummary): Title {
  const sent = run.sent.length;
  const someSent =
    sent < run.selected
      ? word('titleSentOf', { sent, total: run.selected })
      : word('titleSent', { count: sent });
  // Moving an entry changes which issue the title tells. Once files are there, the last entry
  // gives a text in either case, so an issue placed after it would not be told.
  return [
    sent === 0 ? word('titleNothingSent') : someSent,
    [
      run.csvError && word('titleCsvNotSaved'),
      run.stopped && word('titleStopped'),
      run.gate === 'error' && word('titleCsvNotSent'),
      hasCsv(run, 'stuck', 'error') && word('titleCsvNotDelivered'),
      counted(word, 'titleFailed', run.failed),
      counted(word, 'titlePending', run.pending),
      counted(word, 'titleUntitled', run.untitled),
      counted(word, 'titleUnsupported', run.unsupported),
      counted(word, 'titleAlreadyInFtp', [...run.alreadyInFtp, ...run.markedUploaded]),
      counted(word, 'titleLeftOut', run.builderSkipped),
      hasFilesThere(run) && run.csvs.length === 0 && word('titleCsvNotSent'),
      hasFilesThere(run) && word(hasCsv(run, 'delivered') ? 'titlePickedUp' : 'titleCheckUploads'),
    ],
  ];
}

/**
 * The lead speaks of the CSV, as this mode sends no files. One delivered or unconfirmed CSV is
 * enough for titleCsvSent; the state of another one is told by its own line in the details.
 */
function applyTitle(word: Translate, run: DreamstimeSummary): Title {
  const isSent = hasCsv(run, 'delivered', 'sent-unconfirmed');
  const unsent = hasCsv(run, 'stuck', 'error') ? 'titleCsvNotDelivered' : 'titleNoCsv';
  return [
    word(isSent ? 'titleCsvSent' : unsent),
    [
      run.stopped && word('titleStopped'),
      counted(word, 'titleUntitled', run.untitled),
      counted(word, 'titleUnsupported', run.unsupported),
      counted(word, 'titleLeftOut', run.builderSkipped),
      isSent && word('titleCheckUploads'),
    ],
  ];
}
