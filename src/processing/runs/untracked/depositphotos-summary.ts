/*
 * Turns the final event of a Depositphotos run into the title, tone and detail lines of a card.
 * The tone comes from the event's outcome, the title from the case that titleCaseOf finds, and the
 * lines from the lists of names, the CSV and the way the run ended. The line builders give a falsy
 * value for what does not apply, and those are filtered out at the end. An event without a run
 * shows its bare message.
 */
import {
  type DepositphotosSummary,
  depositphotosCounts,
  hasFilesInUnfinished,
  hasUncheckedEditorial,
  isUploadRun,
  LISTS_AFTER_CSV,
  LISTS_BEFORE_CSV,
  type NameList,
  namesByReason,
  PROBLEM_REASONS,
  titleCaseOf,
} from '../../../../common/agencies/deliveries/depositphotos';
import type { Translate } from '../../../lib/text/i18n';
import { NO_DETAILS, type RunSummary } from '../run-end';
import { someNames, textsUnder, toneOfOutcome } from './summary-words';

interface FinalEvent {
  message: string;
  outcome?: string;
  depositphotos?: DepositphotosSummary;
}

/**
 * Lets a line be written as a condition followed by its text. What is falsy is dropped in
 * formatDepositphotosSummary, an empty text included.
 */
type MaybeLine = string | false | undefined;

/**
 * For these lists the line states the fact and ends there. A list that is not named here also
 * needs a text under `action.`, which listLine appends.
 */
const WITHOUT_ACTION: readonly NameList[] = [
  'sent',
  'alreadyInFtp',
  'droppedResent',
  'ftpFallback',
  'unsupported',
  'aiGenerated',
  'alreadyMatching',
];

export function formatDepositphotosSummary(
  t: Translate,
  { message, outcome, depositphotos: run }: FinalEvent,
): RunSummary {
  const tone = toneOfOutcome(outcome);
  if (!run) return { text: message, tone, details: NO_DETAILS };
  const word = textsUnder(t, 'depositphotos.summary');
  const listed = (list: NameList) => listLine(word, run, list);
  // The order here is the order on the card, with the lists of names split around the lines about
  // the CSV.
  const details = [
    isUploadRun(run) && listed('sent'),
    ...LISTS_BEFORE_CSV.map(listed),
    ...csvLines(word, run),
    ...LISTS_AFTER_CSV.map(listed),
    ...endLines(word, run),
    hasFilesInUnfinished(run) && word('reminder'),
  ];
  const text = titleOf(textsUnder(t, 'depositphotos.summary.title'), run, outcome);
  return { text, tone, details: details.filter((line): line is string => Boolean(line)) };
}

/**
 * Cases without a branch of their own take the default: an upload uses the key itself with the
 * number of sent files, an apply-only run the same key with `ApplyOnly` added and no count. A new
 * case therefore needs both texts.
 */
function titleOf(word: Translate, run: DepositphotosSummary, outcome?: string): string {
  const isUpload = isUploadRun(run);
  const counting = (key: string, list: NameList, more = {}) =>
    word(key, { count: run[list].length, ...more });
  // Joins one counted piece for each list that has names, in the order of the object's keys. Two
  // names in aiGenerated and one in unsupported give partAi with 2, the separator, then
  // partUnsupported with 1. When all the lists are empty, `parts` is an empty text.
  const parts = (pieces: Record<string, NameList>) => ({
    parts: Object.entries(pieces)
      .filter(([, list]) => run[list].length > 0)
      .map(([key, list]) => counting(key, list))
      .join(word('partSep')),
  });
  const skipped = {
    partAi: 'aiGenerated',
    partUnsupported: 'unsupported',
    partSameName: 'alreadyOnDepositphotos',
    partMarked: 'markedUploaded',
  } as const;

  const key = titleCaseOf(run, outcome);
  switch (key) {
    case 'nothingToSend':
      return word(key, parts(skipped));
    case 'nothingToApply':
      return word(key, parts({ ...skipped, partNoDescription: 'noDescription' }));
    case 'upToDate':
      return isUpload && run.sent.length > 0
        ? counting('upToDateSent', 'sent')
        : counting(key, 'alreadyMatching');
    case 'appliedApplyOnly':
      return counting(key, 'applied');
    case 'partial': {
      const { onDepositphotos: on, sendable, describable } = depositphotosCounts(run);
      // An upload is measured against the files that could be sent, an apply-only run against
      // those that could be described. Dropped files come before the applied count: with one of
      // two files dropped, the title reads 1 of 2 and 1 dropped.
      const share = { on, of: isUpload ? sendable : describable };
      return run.dropped.length > 0
        ? counting(key, 'dropped', share)
        : counting('partialApplied', 'applied', share);
    }
    default:
      return isUpload ? counting(key, 'sent') : word(`${key}ApplyOnly`);
  }
}

function listLine(word: Translate, run: DepositphotosSummary, list: NameList): MaybeLine {
  if (run[list].length === 0) return false;
  const values = { count: run[list].length, names: someNames(word, run[list]) };
  const sentence = word(`list.${list}`, values);
  if (WITHOUT_ACTION.includes(list)) return sentence;
  // Files left unsent for want of an FTP login get advice about the login in place of the general
  // one.
  const action = list === 'notSent' && run.ftpLoginNeeded ? 'notSentFtpLogin' : list;
  const advised = joinSentences(sentence, word(`action.${action}`, values));
  return list === 'alreadyDifferent' && hasUncheckedEditorial(run)
    ? joinSentences(advised, word('action.checkEditorial'))
    : advised;
}

/** A full-width mark brings its own space. */
function joinSentences(first: string, second: string): string {
  return /[。！？]$/.test(first) ? first + second : `${first} ${second}`;
}

/**
 * Without a CSV there are no lines. Otherwise the saved path comes last in each status, so the
 * user can find the file whatever became of the batch.
 */
function csvLines(word: Translate, { csv, applied }: DepositphotosSummary): MaybeLine[] {
  if (!csv) return [];
  const saved = word('csvSaved', { path: csv.localPath });
  switch (csv.status) {
    case 'applied':
    case 'unconfirmed':
      return [
        csv.status === 'unconfirmed' && word('unconfirmed'),
        applied.length > 0 ? word('appliedChecked', { count: applied.length }) : word('noneReadBack'),
        saved,
      ];
    case 'rejected':
      return [
        word('rejected'),
        ...namesByReason(csv.problems).map(([reason, names]) => {
          // A reason that has no text of its own uses `code`, whose text is given the raw reason.
          // That is how e_new still shows on the card.
          const key = PROBLEM_REASONS.find((known) => known === reason) ?? 'code';
          return word(`reason.${key}`, { reason, names: someNames(word, names) });
        }),
        csv.moreProblems > 0 && word('moreProblems', { count: csv.moreProblems }),
        saved,
      ];
    default:
      // This table must have an entry for each status that the cases above leave over.
      return [word({ busy: 'batchBusy', error: 'batchError', aborted: 'batchStopped' }[csv.status]), saved];
  }
}

/**
 * A stopped run gets its stop line in place of the one for a gate error, so the two do not appear
 * together.
 */
function endLines(word: Translate, run: DepositphotosSummary): MaybeLine[] {
  const { staleBatch, connectionsRefused, csvError } = run;
  return [
    staleBatch && word(staleBatch === 'closed' ? 'staleClosed' : 'staleCancelled'),
    connectionsRefused &&
      joinSentences(word('connectionsRefused', connectionsRefused), word('action.connectionsRefused')),
    csvError && word('csvError', { reason: csvError }),
    run.stopped ? stopLine(word, run) : run.gate === 'error' && word('gateError'),
  ];
}

/**
 * An upload stopped with nothing sent is told so at once. Otherwise the line depends on the
 * applied files: their number, or the words for none.
 */
function stopLine(word: Translate, run: DepositphotosSummary): string {
  if (isUploadRun(run) && run.sent.length === 0) return word('stoppedBeforeSend');
  const count = run.applied.length;
  return count > 0 ? word('stoppedLine', { count }) : word('stoppedNoMetadata');
}
