import type { Context } from 'koa';
import type { ApiErrorBody, ApiErrorDetails } from '../../../common/api-error';
import { debugError } from '../logger/debug-log';

/** How long repeats of one error code are only counted after its line went to the log. */
export const API_ERROR_LOG_WINDOW_MS = 20_000;

/**
 * Answers a refusal or a failure with the API's one error body. Failures on our side (500 and above) also
 * leave a line in the error log; their codes must be literals, since each one keeps an entry in memory.
 */
export function apiError(
  ctx: Context,
  status: number,
  code: string,
  message?: string,
  details?: ApiErrorDetails,
): void {
  if (status >= 500) logFailure(code, message ? `${status} ${code}: ${message}` : `${status} ${code}`);
  ctx.status = status;
  ctx.body = errorBody(code, message, details);
}

export function errorBody(code: string, message?: string, details?: ApiErrorDetails): ApiErrorBody {
  return { error: { code, ...(message ? { message } : {}), ...details } };
}

interface Window {
  firstLoggedAt: number;
  suppressed: number;
  sampleMessage: string;
}

const windows = new Map<string, Window>();

/**
 * Writes the counts of storms that have ended. Without this, a storm that stopped dead would show as one
 * failure: nothing follows that could carry its count out.
 */
export function flushPendingApiErrorSummaries(): void {
  for (const [code, window] of windows) {
    if (window.suppressed === 0 || isOpen(window)) continue;
    writeSummary(code, window);
    windows.delete(code);
  }
}

// A page retries each thumbnail of an unplugged drive several times: hundreds of equal lines a minute.
function logFailure(code: string, line: string): void {
  const window = windows.get(code);
  if (window && isOpen(window)) {
    window.suppressed += 1;
    window.sampleMessage = line;
    return;
  }
  if (window && window.suppressed > 0) writeSummary(code, window);
  windows.set(code, { firstLoggedAt: Date.now(), suppressed: 0, sampleMessage: line });
  debugError('api', line);
}

function isOpen(window: Window): boolean {
  return Date.now() - window.firstLoggedAt < API_ERROR_LOG_WINDOW_MS;
}

function writeSummary(code: string, { suppressed, sampleMessage }: Window): void {
  const seconds = API_ERROR_LOG_WINDOW_MS / 1000;
  const text = `${suppressed} further error(s) suppressed within ${seconds}s — most recent: ${sampleMessage}`;
  debugError('api', `${code}: ${text}`);
}
