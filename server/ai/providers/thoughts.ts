/* Some cloud models think until their allowance or their time ends: the photo is paid for, and has no texts. */
import { accountRefusalOf } from './account-refusals';
import { failureCodeOf } from './classify';
import { ModelHttpError } from './model-request';
import { type BodyExtras, keyOf } from './openai-corrections';
import { OutputLimitError } from './openai-wire';

const TO_THINK_LESS = { reasoning_effort: 'none' };

/** By endpoint and model: those that have used up an allowance or their time, and are asked to think less. */
const thinkers = new Set<string>();

/** Asks once more after a used-up allowance. A photo whose time was up comes again anyway. */
export async function askToThinkLess(
  apiUrl: string,
  model: string,
  ask: (wish?: BodyExtras) => Promise<string>,
): Promise<string> {
  const key = keyOf(apiUrl, model);
  const isAsked = thinkers.has(key);
  try {
    return await ask(isAsked ? TO_THINK_LESS : undefined);
  } catch (error) {
    if (failureCodeOf(error, String(error)) === 'timeout') thinkers.add(key);
    // The wish may be why.
    else if (isAsked && error instanceof ModelHttpError && !accountRefusalOf(error)) thinkers.delete(key);
    const canThinkLess = error instanceof OutputLimitError && !('reasoning_effort' in error.sent);
    if (isAsked || !canThinkLess) throw error;
    // Already now: the endpoint may only want a pause, and then the photo comes again.
    thinkers.add(key);
    return ask(TO_THINK_LESS);
  }
}
