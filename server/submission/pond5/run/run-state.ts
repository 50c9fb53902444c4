import type { Page } from 'puppeteer-core';
import type { UntrackedRunRequest } from '../../../../common/agencies/deliveries/untracked';
import type { PipelineSummary } from '../../../../common/jobs/pipeline';
import { type Emit, emitFile } from '../../core/run-voice';

const POND5_MODES = ['upload-apply', 'upload-only', 'apply-only', 'submit'] as const;
export type Pond5Mode = (typeof POND5_MODES)[number];

export function normalizePond5Mode(sent: unknown): Pond5Mode {
  return POND5_MODES.find((mode) => mode === sent) ?? 'upload-apply';
}

export interface Pond5RunOptions extends UntrackedRunRequest<Pond5Mode> {
  /** A visible window unless given. */
  headless?: boolean;
}

/** Does one step in the signed-in page, and again after a security check that the user has passed. */
export type OnPortal = <Result>(step: (page: Page) => Promise<Result>) => Promise<Result>;

/** All names are local ones, in the order of the selection. */
export interface Pond5Run {
  options: Pond5RunOptions;
  emit: Emit;
  signal: AbortSignal;
  summary: PipelineSummary;
  /** The clips that are this run's files. */
  targetClipIds: Set<string>;
  sent: string[];
  /** Left out from the start. */
  raw: string[];
  /** Have neither a title nor a description nor keywords. */
  withoutTexts: string[];
  notFound: string[];
  /** Pond5 may have them from an earlier upload. */
  heldBack: string[];
  /** Another file has their name on Pond5. */
  nameTaken: string[];
  /** Pond5 lists a clip of their name that is not known to be theirs. */
  nameListed: string[];
  /** Sent before or marked as uploaded, and not listed. */
  marked: string[];
  failed: string[];
  stillProcessing: string[];
  waitMin: number;
}

export function skipFile({ summary, emit }: Pond5Run, name: string, reason: string): void {
  summary.skipped++;
  emitFile(emit, name, 'skipped', { error: reason });
}
