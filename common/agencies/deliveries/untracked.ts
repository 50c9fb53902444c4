import type { ContentTypePick } from '../content-type';

/* What the runs to Dreamstime, Depositphotos and Pond5 have in common, and the marks that are set by hand. */

export const RUN_MODES = ['upload-apply', 'apply-only'] as const;
export type RunMode = (typeof RUN_MODES)[number];

/** Body of POST /api/<agency>/upload-apply. */
export interface UntrackedRunRequest<Mode extends string = RunMode> {
  folder: string;
  /** Plain names in the folder. */
  files: string[];
  mode: Mode;
  contentTypeOverride?: ContentTypePick;
}

/** GET /api/<agency>/status. A run that is stopping still runs. */
export interface UntrackedRunStatus {
  running: boolean;
}

/** POST /api/<agency>/test-connection, always with status 200. */
export type ConnectionTestAnswer = { success: true } | { success: false; error: string };

export type RunOutcome = 'ok' | 'warning' | 'failed';

/** The last event of a run that reached a result. One that did not ends with a `pipeline:error`. */
export interface RunCompletedEvent {
  type: 'pipeline:stage-changed';
  stage: 'completed';
  timestamp: number;
  message: string;
  outcome: RunOutcome;
}

export const MAX_UNTRACKED_UPLOAD_FILES = 50_000;

export type UploadMarkAction = 'mark' | 'clear';

export interface UploadMarkAnswer {
  /** The distinct files that are now as the action asks, also those that were so before. */
  succeeded: number;
}
