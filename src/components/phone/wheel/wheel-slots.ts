import { type AgencyId, isTrackedAgency } from '../../../../common/agencies/agencies';
import type { Translate } from '../../../lib/text/i18n';
import type { RunSummary } from '../../../processing/runs/run-end';
import { type ActionStatus, isAtWork } from './action-status';

/** What a tap on an agency would do now. */
export interface SlotInput {
  key: AgencyId;
  actionLabel: string;
  /** Made of the label and the figure when there is none. */
  accessibleName?: string;
  /** How many files it would act on. */
  target: number;
  selectedCount: number;
  off?: boolean;
  aiFolder?: boolean;
  spansFolders?: boolean;
  busy: boolean;
  status: ActionStatus;
  /** The progress while it runs. */
  detail?: string | null;
  summary?: Pick<RunSummary, 'text' | 'tone'> | null;
}

export interface WheelSlot extends SlotInput {
  figure: string;
  accessibleName: string;
  /** Why it cannot act. */
  reason?: (typeof REASONS)[number];
  available: boolean;
  rail: 'ready' | 'idle' | 'running' | 'done' | 'error';
}

/** The first that holds is the one that is told. */
const REASONS = ['off', 'aiFolder', 'spansFolders', 'nothing', 'busy'] as const;

export function buildAgencyWheelSlots(inputs: readonly SlotInput[]): WheelSlot[] {
  return inputs.map((input) => {
    const { target, selectedCount, actionLabel } = input;
    const reason = REASONS.find((name) => (name === 'nothing' ? target === 0 : input[name]));
    const count = target > 0 && selectedCount > 0 ? `${target}/${selectedCount}` : String(target);
    return {
      ...input,
      figure: input.off ? '—' : count,
      accessibleName: input.accessibleName ?? (target === 0 ? actionLabel : `${actionLabel} (${count})`),
      reason,
      available: !reason,
      rail: railOf(input.status, reason),
    };
  });
}

function railOf(status: ActionStatus, reason: WheelSlot['reason']): WheelSlot['rail'] {
  if (reason === 'off') return 'idle';
  if (isAtWork(status)) return 'running';
  if (status === 'done' || status === 'error') return status;
  return reason ? 'idle' : 'ready';
}

export function initialWheelIndex(slots: readonly SlotInput[], storedKey: string | null): number {
  const stored = slots.findIndex(({ key, off }) => key === storedKey && !off);
  return stored >= 0
    ? stored
    : Math.max(
        0,
        slots.findIndex(({ off }) => !off),
      );
}

export function agencySlotStateLine(
  { key, status, detail, summary, reason }: WheelSlot,
  t: Translate,
): string | undefined {
  if (isAtWork(status)) return (status === 'running' && detail) || t(`common:status.${status}`);
  if (summary) return summary.text;
  if (!reason || reason === 'busy') return undefined;
  const nothing = isTrackedAgency(key) ? 'nothingToSubmit' : 'nothingToUpload';
  return t(`workspace:mobile.selector.reason.${reason === 'nothing' ? nothing : reason}`);
}
