/** The Ollama that Corvalo downloads itself. Its port keeps it out of the way of the user's own. */
export const PINNED_OLLAMA_VERSION = '0.24.0';
export const PINNED_OLLAMA_PORT = 11435;
export const PINNED_OLLAMA_HOST = `127.0.0.1:${PINNED_OLLAMA_PORT}`;
export const PINNED_OLLAMA_URL = `http://${PINNED_OLLAMA_HOST}`;

export type OllamaRuntimeSource = 'system' | 'pinned';

export interface PinnedProgress {
  phase: 'download' | 'verify' | 'extract';
  /** Bytes, while downloading. */
  completed?: number;
  total?: number;
}

export type PinnedFailureReason = 'unsupported-os' | 'disk-space' | 'download' | 'checksum' | 'extract';

/** Ollama's own lines while `done` is false. The first frame with `done` tells the outcome: "done" or "error". */
export interface PullFrame {
  status: string;
  done: boolean;
  /** Bytes of the layer that is being fetched. */
  completed?: number;
  total?: number;
  error?: string;
}

export type PinnedFrame =
  | { status: PinnedProgress['phase']; done: false; completed?: number; total?: number }
  | { status: 'done'; done: true }
  | { status: 'error'; done: true; error: string; reason: PinnedFailureReason | 'error' };

export interface OllamaModelsAnswer {
  ok: boolean;
  models: string[];
  error?: string;
}
