import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { AGENCIES, TRACKED_AGENCIES, type TrackedAgency } from '../../../../common/agencies/agencies';
import { AGENCY_LABEL_KEYS } from '../../../lib/agencies/agency-names';
import { notify } from '../../../lib/shell/toast';
import { type Translate, translateErrorCode } from '../../../lib/text/i18n';
import type { ProcessingTaskStatus } from '../task';
import type { RunSummary } from '../task-status';
import type { PipelineStates } from '../task-store';
import { type TaskView, viewOf } from '../task-views';
import { isOutcomeReadAfter, outcomeCounts, type RunOutcome, useRunOutcomes } from './run-outcomes';

export const agencyDisplayName = (agency: TrackedAgency): string => AGENCIES[agency].name;

/** Armed while a run is watched, so that an error from before a reload is not told again. */
interface Arming {
  armed: boolean;
  readBaseline: number | null;
}

interface RunEnd {
  status?: ProcessingTaskStatus;
  error?: string | null;
  summary?: RunSummary | null;
  outcome: RunOutcome;
}

export const DISARMED: Arming = { armed: false, readBaseline: null };

/** Fires for an error that failed files do not explain; those are told one by one in the history. */
export function evaluateRunErrorToast(arming: Arming, run: RunEnd): { arming: Arming; fire: boolean } {
  const { status, error, summary, outcome } = run;
  if (status === 'running') return { arming: { armed: true, readBaseline: null }, fire: false };
  if (status !== 'error') return { arming: DISARMED, fire: false };
  if (!arming.armed) return { arming, fire: false };
  const readBaseline = arming.readBaseline ?? outcome.readAt;
  if (!error || !isOutcomeReadAfter(outcome, readBaseline)) {
    return { arming: { armed: true, readBaseline }, fire: false };
  }
  return { arming: DISARMED, fire: !outcomeCounts(outcome, summary)?.failed };
}

export function useRunErrorToasts(views: readonly TaskView[], pipelines: PipelineStates): void {
  const { t } = useTranslation();
  const outcomes = useRunOutcomes(views);
  const armings = useRef({ adobe: DISARMED, shutterstock: DISARMED, getty: DISARMED });
  useEffect(() => {
    for (const agency of TRACKED_AGENCIES) {
      const { status, error, runId = '' } = viewOf(views, agency) ?? {};
      const { failedRunIds, ...outcome } = outcomes[agency];
      // Files that failed in another run explain nothing.
      if (!failedRunIds?.includes(runId)) outcome.counts = undefined;
      const run = { status, error, summary: pipelines[agency].summary, outcome };
      const { arming, fire } = evaluateRunErrorToast(armings.current[agency], run);
      const id = `run-error:${agency}`;
      // What is said of the last run would be taken for word of this one.
      if (arming.armed && !armings.current[agency].armed) notify.dismiss(id);
      armings.current[agency] = arming;
      if (!fire) continue;
      const values = { agency: agencyDisplayName(agency), message: translateErrorCode(error, t) };
      notify.error(t('operate:submit.runError', values), { id, duration: Number.POSITIVE_INFINITY });
    }
  }, [views, pipelines, outcomes, t]);
}

const SKIP_TEXTS = {
  disabled: 'disabled',
  'ai-blocked': 'aiBlocked',
  'no-credentials': 'noCredentials',
  'no-eligible-files': 'noEligibleFiles',
  cancelled: 'cancelled',
} as const;

export type SkipReason = keyof typeof SKIP_TEXTS;

export interface AllAgencySubmitResult {
  succeeded: TrackedAgency[];
  partlyCovered: { agency: TrackedAgency; covered: number; requested: number }[];
  nothingNew: TrackedAgency[];
  failed: TrackedAgency[];
  skipped: { agency: TrackedAgency; reason: SkipReason }[];
}

interface OutcomeMessage {
  severity: 'error' | 'success' | 'info';
  message: string;
  /** To be shown until the user closes it. */
  sticky: boolean;
}

/** One line about a submission to all agencies at once. */
export function describeAllAgencySubmitOutcome(result: AllAgencySubmitResult, t: Translate): OutcomeMessage {
  const { succeeded, partlyCovered, nothingNew, failed, skipped } = result;
  const label = (agency: TrackedAgency) => t(AGENCY_LABEL_KEYS[agency]);
  const about = (key: string, agencies: TrackedAgency[]) =>
    agencies.length > 0 ? [t(`operate:submit.${key}`, { agencies: agencies.map(label).join(', ') })] : [];
  const remarks = [
    ...partlyCovered.map((part) =>
      t('operate:submit.asgPartlyCovered', { ...part, agency: label(part.agency) }),
    ),
    ...about('asgNothingNew', nothingNew),
    ...about('asgFailed', failed),
    ...skipped.map(({ agency, reason }) =>
      t(`operate:submit.asgSkip.${SKIP_TEXTS[reason]}`, { agency: label(agency) }),
    ),
  ];
  const message = [...about('asgSent', succeeded), ...remarks].join(' · ');
  const sticky = nothingNew.length + partlyCovered.length > 0;
  if (succeeded.length + nothingNew.length > 0) {
    return { severity: remarks.length > 0 ? 'info' : 'success', message, sticky };
  }
  const nothingSent = t('operate:submit.asgNothingSent');
  return { severity: 'error', message: message ? `${nothingSent} — ${message}` : nothingSent, sticky };
}
