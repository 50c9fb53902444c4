import { debugLog } from '../../../lib/logger/debug-log';

export const TAG = 'ShutterStock';

export function log(message: string): void {
  debugLog(TAG, message);
}

/** For cookies, keywords and verdicts. Both tags lead into the same log. */
export function logSS(message: string): void {
  debugLog('SS', message);
}
