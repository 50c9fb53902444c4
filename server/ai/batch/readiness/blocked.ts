import type { PreflightCode, PreflightResult } from '../../../../common/ai/readiness';
import { debugLog } from '../../../lib/logger/debug-log';

/** A refusal of the run. The note is for the log, the detail for the user. */
export function blocked(code: PreflightCode, note: string, detail?: string): PreflightResult {
  debugLog('ai', `[preflight] ${note}`);
  return detail === undefined ? { ok: false, code } : { ok: false, code, detail };
}
