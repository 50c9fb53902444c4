/** A release is made in three hands: the server prepares, the shell renders what the page composed, the server records. */
import type { ReleaseModel } from './models';

export type ReleaseFormat = 'pdf' | 'jpg';

/** GET /api/model-releases/filename */
export interface FilenameAnswer {
  fileName: string;
  taken: boolean;
}

/** POST /api/model-releases/generate/prepare */
export interface GenerationRequest {
  modelIds: number[];
  purpose: string;
  shootDate: string;
  shootCountry: string;
  shootStateProvince: string;
  format: ReleaseFormat;
  /** Checks all but the name clash, plans nothing and leaves no trace. */
  preview?: boolean;
}

export interface PlannedTarget {
  dir: string;
  fileName: string;
  outputPath: string;
}

export interface PrepareAnswer {
  models: ReleaseModel[];
  /** In the order of `models`; none for a preview. */
  targets: PlannedTarget[];
  creator: { creatorName: string; creatorEmail: string };
}

export interface NamedModel {
  id: number;
  name: string;
}

/** The body of a 400 from the release routes. */
export interface ReleaseRefusal {
  /** A code that the page words, or an English sentence. */
  error: ReleaseRefusalCode | (string & {});
  fileName?: string;
  unsigned?: NamedModel[];
  invalid?: NamedModel[];
}

type ReleaseRefusalCode =
  | 'date-of-birth-missing'
  | 'filename-taken'
  | 'signature-invalid'
  | 'signatures-outstanding'
  | 'creator-identity-missing'
  | 'creator-signature-missing';

export interface WrittenRelease {
  modelId: number;
  fileName: string;
}

/** POST /api/model-releases/generate/complete */
export interface CompleteRequest extends GenerationRequest {
  written: WrittenRelease[];
}

export interface CompleteAnswer {
  ok: true;
  releasesRoot: string;
}

/** What the page hands to the shell's `renderRelease`. */
export interface ReleaseRenderRequest {
  html: string;
  outputPath: string;
  format: ReleaseFormat;
  /** Not used: the pages are measured. */
  pageCount?: number;
}
