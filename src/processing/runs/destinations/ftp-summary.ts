import type {
  DestinationFileOutcome,
  DestinationRunProgress,
  DestinationRunResult,
  RunState,
} from '../../../../common/agencies/deliveries/destinations';
import type { Translate } from '../../../lib/text/i18n';
import { type RunEnd, type RunSummary, summarizeRunEnd } from '../run-end';

/* The words for a run to one of the user's own servers. */

const wordsOf =
  (t: Translate): Translate =>
  (key, values) =>
    t(`operate:ftpDestinations.${key}`, values);

export function ftpRunEnd(t: Translate, { error, result }: RunState, stoppedHere = false): RunEnd {
  return summarizeRunEnd({
    runError: error?.message,
    result: result ? ftpRunSummary(wordsOf(t), result) : undefined,
    noResultMessage: wordsOf(t)('summary.noResult'),
    stopped: stoppedHere || Boolean(result?.stopped),
  });
}

export function ftpProgressText(t: Translate, progress: DestinationRunProgress | null, dir?: string): string {
  const word = wordsOf(t);
  if (!progress) return word('progress.starting');
  const { step, ...place } = progress;
  if (step === 'metadata') return word('progress.metadata', place);
  return dir ? word('progress.transfer', { ...place, dir }) : word('progress.transferNoDir', place);
}

function ftpRunSummary(word: Translate, result: DestinationRunResult): RunSummary {
  const { files, csv, remoteDir: dir } = result;
  const sentLine = (name: string) => word('log.sent', { name, dir });
  const failedLine = (name: string, reason: string) => word('log.failed', { name, reason });
  return {
    ...ftpSummaryLine(word, result),
    details: [
      ...files.map((file) =>
        file.ok ? sentLine(file.name) : failedLine(file.name, ftpFailReason(word, file)),
      ),
      ...ftpStopLogLines(word, result),
      ...csv.names.map(sentLine),
      ...csv.failed.map(({ name, reason }) => failedLine(name, reason)),
      ...result.warnings,
      ftpFinalLogLine(word, result),
    ],
  };
}

function ftpRunCounts({ total, files, stopped }: DestinationRunResult) {
  const sent = files.filter(({ ok }) => ok).length;
  const failed = files.length - sent;
  return { total, sent, failed, allSent: !stopped && failed === 0 && sent === total };
}

function ftpSummaryLine(word: Translate, result: DestinationRunResult): Omit<RunSummary, 'details'> {
  const { total: count, sent, failed, allSent } = ftpRunCounts(result);
  const { csv, stopped, remoteDir: dir } = result;
  if (allSent && csv.state === 'sent')
    return { text: word('summary.allSentCsv', { count, dir }), tone: 'success' };
  const text = [
    word(allSent ? 'summary.allSent' : 'summary.partSent', { sent, count, dir }),
    failed > 0 && word('summary.failed', { count: failed }),
    stopped && word('summary.stopped'),
    csv.state === 'sent' && word('summary.csvSent'),
    csv.state === 'failed' &&
      word('summary.csvNotSent', {
        reason: stopped ? word('summary.csvAfterStop') : (csv.reason ?? csv.failed[0]?.reason ?? ''),
      }),
  ]
    .filter(Boolean)
    .join(' · ');
  if (allSent) return { text, tone: csv.state === 'failed' ? 'warning' : 'success' };
  return { text, tone: !stopped && sent === 0 ? 'error' : 'warning' };
}

function ftpFailReason(
  word: Translate,
  { reasonCode, reason = '', detail = '' }: DestinationFileOutcome,
): string {
  return reasonCode ? word(`log.reason.${reasonCode}`, { detail, defaultValue: reason }) : reason;
}

function ftpStopLogLines(word: Translate, { stopped, cut }: DestinationRunResult): string[] {
  if (!stopped) return [];
  if (stopped === 'metadata') return [word('log.stopMetadata')];
  if (cut.length === 0) return [word('log.stopBetween')];
  const deleted = cut.filter((file) => file.deleted).map(({ name }) => name);
  const kept = cut.filter((file) => !file.deleted).map(({ name }) => name);
  const cutOff = (key: string, names: string[]) =>
    word(key, { count: names.length, names: joinNames(word, names) });
  if (deleted.length === 0) return [cutOff('log.stopCutKept', kept)];
  return [cutOff('log.stopCutDeleted', deleted), ...kept.map((name) => word('log.cutKept', { name }))];
}

function ftpFinalLogLine(word: Translate, result: DestinationRunResult): string {
  const { total, sent, failed, allSent } = ftpRunCounts(result);
  const { host, remoteDir: dir, durationMs, stopped } = result;
  if (allSent)
    return word('log.finalAllSent', {
      count: total,
      host,
      dir,
      duration: formatRunDuration(word, durationMs),
    });
  if (!stopped && failed > 0) return word('log.finalFailed', { sent, total, count: failed });
  const unsent = Math.max(0, total - sent - failed);
  return word(failed > 0 ? 'log.finalStoppedFailed' : 'log.finalStopped', { sent, total, failed, unsent });
}

function joinNames(word: Translate, names: readonly string[]): string {
  if (names.length < 2) return names[0] ?? '';
  return word('list.and', { rest: names.slice(0, -1).join(word('list.separator')), last: names.at(-1) });
}

function formatRunDuration(word: Translate, ms: number): string {
  const seconds = Math.max(0, Math.round(ms / 1000));
  const [h, m, s] = [Math.floor(seconds / 3600), Math.floor((seconds % 3600) / 60), seconds % 60];
  if (h > 0) return word(m > 0 ? 'duration.hoursMinutes' : 'duration.hours', { h, m });
  if (m > 0) return word(s > 0 ? 'duration.minutesSeconds' : 'duration.minutes', { m, s });
  return word('duration.seconds', { s });
}
