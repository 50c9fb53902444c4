import { notify } from '../../lib/shell/toast';

export type RunTone = 'success' | 'warning' | 'error';

/** What a card says of the last run: one line, and the log that unfolds under it. */
export interface RunSummary {
  text: string;
  tone: RunTone;
  details: readonly string[];
}

export interface RunEnd {
  summary: RunSummary | null;
  /** Always an error. It stays until it is dismissed. */
  toast: string | null;
}

interface RunEndInput {
  runError?: string;
  /** Of the final event, when there was one. */
  result?: RunSummary;
  /** A run without these words shows nothing when it told no result. */
  noResultMessage?: string;
  stopped?: boolean;
}

export const NO_DETAILS: readonly string[] = [];

/** The one decision of how an upload's end is told. Whoever pressed Stop needs no alarm. */
export function summarizeRunEnd({ runError, result, noResultMessage, stopped = false }: RunEndInput): RunEnd {
  const line = (text: string, tone: RunTone): RunSummary => ({ text, tone, details: NO_DETAILS });
  const silence = noResultMessage === undefined ? null : line(noResultMessage, 'warning');
  const summary = runError === undefined ? (result ?? silence) : line(runError, 'error');
  return { summary, toast: summary?.tone === 'error' && !stopped ? summary.text : null };
}

/** `receiver` is the agency, or the id of the user's own server. */
export function showRunToast(receiver: string, { toast }: RunEnd): void {
  if (toast) notify.error(toast, { id: toastId(receiver), duration: Number.POSITIVE_INFINITY });
  // A run that was started on another page has cleared nothing here.
  else clearRunToast(receiver);
}

/** What is said of the last run would be taken for word of the new one. */
export function clearRunToast(receiver: string): void {
  notify.dismiss(toastId(receiver));
}

const toastId = (receiver: string) => `run-error:${receiver}`;
