import { debugLog } from '../../../../lib/logger/debug-log';

export function logApi(line: string): void {
  debugLog('adobe-api', line);
}
