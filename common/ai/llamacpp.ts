/** What the routes under /api/ai/llamacpp/ answer. */

/** What the models run on. */
export type Backend = 'CUDA' | 'Vulkan' | 'Metal' | 'CPU';

export interface RuntimeState {
  installed: boolean;
  tag: string;
  /** The file name of the release archive that the runtime came from. */
  asset: string | null;
  backend: Backend | null;
  totalVramMiB: number | null;
  /** As it was during the installation. For diagnosis only: free memory changes all the time. */
  freeVramMiB: number | null;
}

export interface LlamacppStatus extends Omit<RuntimeState, 'installed' | 'asset'> {
  runtimeInstalled: boolean;
  /** False where it is not installed and there is no build for this kind of computer. */
  available: boolean;
  selectedAsset: string | null;
  installedEntries: string[];
  /** The size of the default model with all its files. */
  requiredBytes: number;
}

export interface EntryStatus {
  id: string;
  installed: boolean;
  draftPresent: boolean;
  requiredBytes: number;
  requiredBytesWithoutDraft: number;
  /** An estimate of the accelerator memory that the model needs. */
  vramMiB: number;
}

export interface LlamacppModel extends EntryStatus {
  label: string;
  contextLength: number;
  /** Whether it can read pictures. */
  vision: boolean;
}

export interface LlamacppModelsAnswer {
  models: LlamacppModel[];
}

export interface DeleteModelsAnswer {
  ok: true;
  freedBytes: number;
}

export interface ProvisionProgress {
  phase: 'detect' | 'download' | 'verify' | 'extract' | 'confirm';
  file?: string;
  /** Bytes of this file. */
  completed?: number;
  total?: number;
  notice?: 'no-resume-support';
}

export interface ProvisionResult {
  asset: string;
  backend: Backend;
  totalVramMiB: number | null;
  freeVramMiB: number | null;
}

export interface ModelDownloadResult {
  id: string;
  /** What was missing when the download began. */
  bytesFetched: number;
  draftPresent: boolean;
  noResumeSupport: boolean;
}

export type ProvisionReason =
  'unsupported-os' | 'download' | 'checksum' | 'disk-space' | 'extract' | 'confirm' | 'write-failed';

export interface ProvisionFailure {
  reason: ProvisionReason | 'path-unsupported-chars';
  error: string;
}

/** A stream is any number of progress frames and one last frame, which is a failure when it has a `reason`. */
export type ProvisionFrame<Result = ProvisionResult | ModelDownloadResult> =
  (ProvisionProgress & { done: false }) | ({ done: true } & Result) | ({ done: true } & ProvisionFailure);
