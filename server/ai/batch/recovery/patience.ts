import { errorText } from '../../../lib/error-text';
import { debugLog } from '../../../lib/logger/debug-log';
import { sleep } from '../../../lib/waits';
import { accountRefusalOf, USUAL_WAIT_MS } from '../../providers/account-refusals';

/** A limit that counts by the minute has passed by then, also where the service names no time. */
const MAX_WAITS = 3;

/**
 * For one photo at one server. "refused": the server takes nothing from this account, and is not to be asked
 * again. Nothing when the failure is of another kind. A stop ends a wait with "retry", and the end is the loop's.
 * An overloaded server is waited for only where no other can be asked.
 */
export function createPatience(signal: AbortSignal, { isOnlyServer = false } = {}) {
  let waits = 0;
  return async (error: unknown): Promise<'retry' | 'refused' | undefined> => {
    const refusal = accountRefusalOf(error);
    if (!refusal) return undefined;
    if (refusal.kind === 'overload' && (!isOnlyServer || waits === MAX_WAITS)) return undefined;
    if (refusal.kind === 'key' || waits === MAX_WAITS) return 'refused';
    waits += 1;
    // Some name the moment at which one more request fits in, and another program may take it.
    const waitMs = waits === 1 ? refusal.waitMs : Math.max(refusal.waitMs, USUAL_WAIT_MS);
    debugLog('ai', `[recognizeBatch] asked again in ${waitMs}ms: ${errorText(error)}`);
    await sleep(waitMs, signal);
    return 'retry';
  };
}
