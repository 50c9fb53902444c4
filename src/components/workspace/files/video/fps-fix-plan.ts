import { nearestTargetFrameRate } from '../../../../../common/library/frame-rates';
import type { FpsFixPreviewRow } from '../../../../../common/library/operation-results';
import type { FpsFixItem } from '../../../../lib/files/file-operations';
import { formatDuration } from '../../../../lib/text/format';
import type { Translate } from '../../../../lib/text/i18n';

/** What the frame-rate dialog offers for its videos, and what it sends. */
export interface FpsFixPlan {
  /** The rate that all videos have in common, when there are several. */
  sharedRate?: number;
  /** One rate can be chosen for all videos; otherwise each has its own. */
  canChoose: boolean;
  defaultTarget: number;
}

export function planFpsFix(rows: readonly FpsFixPreviewRow[], singleSelect: boolean): FpsFixPlan {
  const included = rows.filter(isIncluded);
  const [first] = included;
  const sharedRate = singleSelect ? undefined : commonRate(included);
  const canChoose = singleSelect ? first !== undefined : sharedRate !== undefined;
  const defaultTarget = first?.target ?? nearestTarget(singleSelect ? first?.currentFps : sharedRate);
  return { ...(sharedRate !== undefined && { sharedRate }), canChoose, defaultTarget };
}

function isIncluded({ action }: FpsFixPreviewRow): boolean {
  return action !== 'excluded';
}

function commonRate(rows: readonly FpsFixPreviewRow[]): number | undefined {
  const rate = rows[0]?.currentFps;
  return rows.length > 1 && rate && rows.every(({ currentFps }) => currentFps === rate) ? rate : undefined;
}

function nearestTarget(fps: number | undefined): number {
  return fps === undefined ? 30 : nearestTargetFrameRate(fps);
}

/** The rate that a video gets; undefined when it is left alone. */
export function newRateOf(
  row: FpsFixPreviewRow,
  { canChoose }: FpsFixPlan,
  chosenTarget: number,
): number | undefined {
  if (!isIncluded(row)) return undefined;
  if (canChoose) return chosenTarget;
  return row.action === 'fix' ? row.target : undefined;
}

export function fpsFixItems(
  rows: readonly FpsFixPreviewRow[],
  plan: FpsFixPlan,
  chosenTarget: number,
): FpsFixItem[] {
  return rows.flatMap((row) => {
    const target = newRateOf(row, plan, chosenTarget);
    return target === undefined ? [] : [{ path: row.path, target }];
  });
}

/** How long the video will be; undefined while its length or rate is not known. */
export function projectedSeconds(
  { currentFps, durationSecs }: FpsFixPreviewRow,
  newRate: number | undefined,
): number | undefined {
  return newRate && currentFps && durationSecs ? (durationSecs * currentFps) / newRate : undefined;
}

export function formatFpsDuration(seconds: number, isProjected: boolean): string {
  const text = seconds >= 60 ? formatDuration(seconds) : `${seconds.toFixed(1)}s`;
  return isProjected ? `~${text}` : text;
}

export function formatPlaySpeed(factor: number): string {
  return `×${Number(factor.toFixed(2))}`;
}

const REASON_KEYS: Readonly<Record<string, string>> = {
  unsupported_codec: 'workspace:fpsFix.reason.unsupportedCodec',
  needs_encoding: 'workspace:fpsFix.reason.needsEncoding',
  probe_failed: 'workspace:fpsFix.reason.probeFailed',
  locked: 'workspace:fpsFix.reason.locked',
};

const ERROR_KEYS: Readonly<Record<string, string>> = {
  file_in_use: 'workspace:videoTools.errorFileInUse',
  file_gone: 'workspace:videoTools.errorFileGone',
};

export function fpsExclusionReasonText(reason: string | undefined, t: Translate): string {
  const key = REASON_KEYS[reason ?? ''];
  return key ? t(key) : '';
}

export function videoToolErrorText(error: string | undefined, t: Translate): string {
  const key = ERROR_KEYS[error ?? ''] ?? REASON_KEYS[error?.replace(/^ineligible: /, '') ?? ''];
  return key ? t(key) : (error ?? '');
}
