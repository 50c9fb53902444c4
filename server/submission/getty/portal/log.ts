import { debugLog } from '../../../lib/logger/debug-log';

export function logAs(tag: string): (message: string) => void {
  return (message) => debugLog(tag, message);
}

export const log = logAs('getty');
