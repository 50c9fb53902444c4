import type { ContentTypePick } from '../agencies/content-type';

/* What a run to an agency tells while it works. */

export type PipelineStage =
  'scanning' | 'recovery' | 'csv-generation' | 'uploading' | 'browser-submit' | 'completed' | 'error';

export interface PipelineSummary {
  totalFiles: number;
  uploaded: number;
  submitted: number;
  /** Held back by a limit of the agency or a refusal of the account. */
  limited: number;
  failed: number;
  /** Not attempted: submitted before, without metadata, or deferred. */
  skipped: number;
  /** Those of the skipped that lack metadata and have no row in the history. */
  incomplete?: number;
  /** What its user should do at the agency now. */
  advice?: string;
}

/** A text that the page can translate, beside the English sentence. */
export interface Translatable {
  code?: string;
  params?: Record<string, string | number>;
}

export type FileProgressStatus = 'uploading' | 'uploaded' | 'retrying' | 'skipped' | 'error' | 'stamped';

/** A portal's human check, which only the user answers. */
export type CaptchaChallenge =
  | { captchaType: 'image-select'; prompt: string; objectName: string; images: string[] }
  | { captchaType: 'caption'; thumbnailUrl: string };

export interface CaptchaSolution {
  type: CaptchaChallenge['captchaType'];
  indices?: number[];
  text?: string;
}

/** An event before it has its time. */
export type PipelineNews =
  | {
      type: 'pipeline:started';
      agency: string;
      folder: string;
      totalFiles: number;
      runId: string;
      /** What the run goes by, which may be less than was asked for. */
      dryRun?: boolean;
    }
  | ({
      type: 'pipeline:stage-changed';
      stage: PipelineStage;
      message: string;
      outcome?: string;
    } & Translatable)
  | ({ type: 'pipeline:browser-status'; message: string; browserStep?: string } & Translatable)
  | {
      type: 'pipeline:file-progress';
      fileName: string;
      status: FileProgressStatus;
      error?: string;
      attempt?: number;
      /** The agency has it from an earlier run. */
      sentBefore?: boolean;
    }
  | { type: 'pipeline:upload-progress'; completed: number; total: number; succeeded: number; failed: number }
  | { type: 'pipeline:batch-submitted'; submitted: number; folder: string }
  | { type: 'pipeline:completed'; summary: PipelineSummary }
  /** Only as the last word of a run to a tracked agency it carries `stopped`; else a batch failed, and the run goes on. */
  | ({ type: 'pipeline:error'; error: string; stage: PipelineStage; stopped?: boolean } & Translatable)
  /** Ends a run that somebody has stopped, unless it failed on the way out. One before may bring the summary. */
  | { type: 'pipeline:stopped'; summary?: PipelineSummary };

export type PipelineEvent =
  (PipelineNews & { timestamp: number }) | ({ type: 'captcha:show' } & CaptchaChallenge);

/** What a run to a tracked agency is asked to do. */
export interface PipelineRequest {
  folder: string;
  /** Full paths, or names in the folder. Without any, all media of the folder. */
  files?: string[];
  /** Everything but the agency's final submit. True when absent. */
  dryRun?: boolean;
  headless?: boolean;
  /** Also files that are stored as submitted. */
  force?: boolean;
  contentTypeOverride?: ContentTypePick;
}
