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
