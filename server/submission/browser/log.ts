import { debugLog } from '../../lib/logger/debug-log';

/** A line of the browser layer itself. Agencies write under their own tags. */
export function logBrowser(message: string): void {
  debugLog('browser', message);
}
