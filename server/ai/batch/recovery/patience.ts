import { errorText } from '../../../lib/error-text';
import { debugLog } from '../../../lib/logger/debug-log';
import { sleep } from '../../../lib/waits';
import { accountRefusalOf } from '../../providers/account-refusals';

const MAX_WAITS = 2;

/**
 * For one photo at one server. "refused": the server takes nothing from this account, and is not to be asked
 * again. Nothing when the failure is of another kind. A stop ends a wait with "retry", and the end is the loop's.
 */
export function createPatience(signal: AbortSignal) {
  let waits = 0;
  return async (error: unknown): Promise<'retry' | 'refused' | undefined> => {
    const refusal = accountRefusalOf(error);
    if (!refusal) return undefined;
    if (refusal.kind === 'key' || waits === MAX_WAITS) return 'refused';
    waits += 1;
    debugLog('ai', `[recognizeBatch] asked again in ${refusal.waitMs}ms: ${errorText(error)}`);
    await sleep(refusal.waitMs, signal);
    return 'retry';
  };
}
