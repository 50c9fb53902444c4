import { groupBy } from '../../group-by';
import type { RunCompletedEvent, RunMode, RunOutcome } from './untracked';

/* What a Depositphotos run tells, and the rules by which server and page read its summary alike. */

export const DEPOSITPHOTOS_UPLOAD_METHOD_KEY = 'depositphotosPortalUpload';

export type DepositphotosUploadMethod = 'ftp' | 'portal';

export function resolveDepositphotosUploadMethod(stored?: string | null): DepositphotosUploadMethod {
  return stored === 'true' ? 'portal' : 'ftp';
}

export const DEPOSITPHOTOS_ERROR_CODES = [
  'missingCredentials',
  'loginNotCompleted',
  'loginWindowClosed',
  'browserFailed',
  'portalUnreadable',
  'portalChanging',
  'ftpLoginRefused',
  'ftpTooManyConnections',
  'ftpUnreachable',
  'ftpListFailed',
  'busy',
  'loginInProgress',
  'tooManyFiles',
  'other',
] as const;

export const DEPOSITPHOTOS_PROGRESS_CODES = [
  'checkingLogin',
  'loginNeeded',
  'checkingPortal',
  'preparing',
  'uploading',
  'stopping',
  'settling',
  'waiting',
  'resending',
  'building',
  'applying',
  'applyingFlags',
  'verifying',
] as const;

export type DepositphotosErrorCode = (typeof DEPOSITPHOTOS_ERROR_CODES)[number];
export type DepositphotosProgressCode = (typeof DEPOSITPHOTOS_PROGRESS_CODES)[number];

/** The body of every refusal, and the content of a run's `pipeline:error`. */
export interface DepositphotosFailure {
  code: DepositphotosErrorCode;
  error: string;
  params?: Record<string, string | number>;
}

/** "unconfirmed": the apply was sent, so the CSV may have been applied. Under the other four nothing was. */
export type DepositBatchStatus = 'applied' | 'unconfirmed' | 'rejected' | 'busy' | 'error' | 'aborted';

export interface DepositBatchProblem {
  name: string;
  /** One of `PROBLEM_REASONS`, or Depositphotos' own code. */
  reason: string;
}

export const PROBLEM_REASONS = ['itemNotFound', 'existingValue', 'tooManyKeywords', 'unknown'] as const;

export interface DepositBatchResult {
  status: DepositBatchStatus;
  problems: DepositBatchProblem[];
  /** Refused rows that are not named. */
  moreProblems: number;
  /** What was done with a batch that had been left open. */
  stale?: 'closed' | 'cancelled';
  /** For the log. */
  error?: string;
}

export type ArrivalStatus = 'done' | 'timeout' | 'error' | 'aborted';

/** The lists that a summary tells of before its CSV, in this order. */
export const LISTS_BEFORE_CSV = [
  /** An item of that name was there before the run, and may be another file: never sent, filled or recorded. */
  'alreadyOnDepositphotos',
  /** Sent before, and not in Unfinished: they were submitted, or deleted there, or have got lost. */
  'markedUploaded',
  'alreadyInFtp',
  'partialInFtp',
  'interrupted',
  'notSent',
  /** Left the FTP folder, and never showed in Unfinished. */
  'dropped',
  'droppedResent',
  'ftpFallback',
  'pending',
  'notFound',
  'unsupported',
  'aiGenerated',
  'sameNameTwice',
  'alreadyMatching',
  'alreadyDifferent',
  'keywordOverflow',
  'noDescription',
] as const;

export const LISTS_AFTER_CSV = ['mismatched', 'flagsNotSet'] as const;

export const NAME_LISTS = ['sent', ...LISTS_BEFORE_CSV, ...LISTS_AFTER_CSV, 'applied'] as const;

export type NameList = (typeof NAME_LISTS)[number];
export type ToldList = Exclude<NameList, 'sent' | 'applied'>;

export interface DepositphotosSummary extends Record<NameList, string[]> {
  mode: RunMode;
  selected: number;
  /** Files that the website did not take had no FTP login to fall back on. */
  ftpLoginNeeded: boolean;
  stopped: boolean;
  connectionsRefused?: { requested: number; accepted: number };
  /** How the wait for the files' arrival ended, when there was one. */
  gate?: ArrivalStatus;
  csv?: { localPath: string; rows: number } & Omit<DepositBatchResult, 'stale' | 'error'>;
  csvError?: string;
  staleBatch?: DepositBatchResult['stale'];
}

export interface DepositphotosCompletedEvent extends RunCompletedEvent {
  depositphotos: DepositphotosSummary;
}

export function emptyDepositphotosSummary(mode: RunMode, selected: number): DepositphotosSummary {
  const lists = Object.fromEntries(NAME_LISTS.map((list) => [list, [] as string[]]));
  return { mode, selected, ...(lists as Record<NameList, string[]>), ftpLoginNeeded: false, stopped: false };
}

export function isUploadRun({ mode }: DepositphotosSummary): boolean {
  return mode === 'upload-apply';
}

export function depositphotosCounts(run: DepositphotosSummary) {
  const less = (count: number, ...lists: NameList[]) =>
    Math.max(0, count - lists.reduce((sum, list) => sum + run[list].length, 0));
  const sendable = less(run.selected, 'unsupported', 'aiGenerated');
  const describable = less(sendable, 'noDescription');
  const onDepositphotos = isUploadRun(run)
    ? less(run.sent.length + run.alreadyInFtp.length, 'dropped', 'pending')
    : less(describable, 'notFound', 'pending');
  return {
    sendable,
    describable,
    toSend: less(sendable, 'alreadyOnDepositphotos', 'markedUploaded'),
    onDepositphotos,
  };
}

type TitleCase =
  | 'nothingToSend'
  | 'nothingToApply'
  | 'stopped'
  | 'waitFailed'
  | 'upToDate'
  | 'applied'
  | 'appliedApplyOnly'
  | 'notApplied'
  | 'partial';

export function titleCaseOf(run: DepositphotosSummary, outcome?: RunOutcome | string): TitleCase {
  const { toSend, describable } = depositphotosCounts(run);
  const isNoneApplied = run.applied.length === 0;
  if (isUploadRun(run) && toSend === 0) return 'nothingToSend';
  if (!isUploadRun(run) && describable === 0) return 'nothingToApply';
  if (run.stopped) return 'stopped';
  if (run.gate === 'error') return 'waitFailed';
  if (outcome === 'ok' && isNoneApplied) return 'upToDate';
  if (outcome === 'ok') return isUploadRun(run) ? 'applied' : 'appliedApplyOnly';
  return isNoneApplied && (run.csv?.rows || run.csvError) ? 'notApplied' : 'partial';
}

export function hasFilesInUnfinished(run: DepositphotosSummary): boolean {
  // A file that was sent need not have arrived. Only a look that came to its end tells where they are.
  const isLookCutShort = run.gate === 'error' || run.gate === 'aborted' || (run.stopped && !run.gate);
  if (isLookCutShort) return false;
  return depositphotosCounts(run).onDepositphotos + run.applied.length + run.alreadyMatching.length > 0;
}

/** Items with different text that may be other files: their Editorial is left alone, too. */
export function hasUncheckedEditorial({ alreadyDifferent, sent }: DepositphotosSummary): boolean {
  return alreadyDifferent.some((name) => !sent.includes(name));
}

/** In the order in which each reason first occurs. */
export function namesByReason(problems: readonly DepositBatchProblem[]): [reason: string, names: string[]][] {
  const groups = groupBy(problems, ({ reason }) => reason);
  return groups.map(([reason, group]) => [reason, group.map(({ name }) => name)]);
}
