import type { AiFailureCode } from './failures';
import type { PreflightCode } from './readiness';
import type { AiDebugLog, AiRecognitionResult } from './recognition';

/** The one frame of a batch's stream. "batch_done" is always the last. */
export interface BatchProgress {
  totalFiles: number;
  completedFiles: number;
  /** As the batch lists it; empty where the frame is about the whole batch. */
  currentFile: string;
  status: 'processing' | 'completed' | 'error' | 'preflight_failed' | 'batch_aborted' | 'batch_done';
  result?: AiRecognitionResult;
  /** Whether the result is enough to submit the file. */
  metadataComplete?: boolean;
  code?: AiFailureCode | PreflightCode;
  /** Where `error` only sums up, what it was. */
  detail?: string;
  error?: string;
  debugLog?: AiDebugLog;
  /** The batch waits to hear whether it may end the Ollama of `foreignPid`. The answer names `batchId`. */
  needsConsent?: boolean;
  foreignPid?: number;
  batchId?: string;
  /** On "batch_done": somebody has stopped it. */
  stopped?: boolean;
  /** "refused": by the AI service, which takes nothing from this account. */
  stopReason?: 'consecutive-infra-failures' | 'refused';
}

/** "always" also answers all later questions. */
export type ConsentChoice = 'always' | 'once' | 'cancel';

/** Only a batch has `pendingPaths`, and a stream to follow. One with `currentFile` is a single recognition. */
export type BatchStatus =
  | { running: true; stopping: boolean; totalFiles: number; completedFiles: number; pendingPaths: string[] }
  | { running: true; totalFiles: 1; completedFiles: 0; currentFile: string }
  | { running: false };
