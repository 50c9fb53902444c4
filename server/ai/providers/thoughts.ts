/* Some cloud models think until their allowance ends: the photo is paid for, and has no texts. */
import { accountRefusalOf } from './account-refusals';
import { ModelHttpError } from './model-request';
import { type BodyExtras, keyOf } from './openai-corrections';
import { OutputLimitError } from './openai-wire';

/** How an endpoint refuses a value. Any other refusal must not make a model think that can go without. */
const VALUE_REFUSED = [400, 422];

/** By endpoint and model: how much those may think that have used up an allowance. Some cannot do without. */
const learned = new Map<string, 'none' | 'low'>();

/**
 * Asks once more, with the wish to think less, and from then on with it from the start. Where none is taken, the first
 * failure says why there is no answer.
 */
export async function askToThinkLess(
  apiUrl: string,
  model: string,
  ask: (wish?: BodyExtras) => Promise<string>,
): Promise<string> {
  const key = keyOf(apiUrl, model);
  let effort = learned.get(key);
  let failure: unknown;
  for (;;) {
    try {
      return await ask(effort && { reasoning_effort: effort });
    } catch (error) {
      failure ??= error;
      if (error instanceof OutputLimitError && !('reasoning_effort' in error.sent)) {
        effort = 'none';
      } else if (!effort || !(error instanceof ModelHttpError) || accountRefusalOf(error)) {
        throw error;
      } else if (error.status >= 500 && error !== failure) {
        // The endpoint has failed, not the photo, which comes again. Only if it fails then, the wish may be why.
        throw error;
      } else if (effort === 'none' && VALUE_REFUSED.includes(error.status)) {
        effort = 'low';
      } else {
        learned.delete(key);
        throw failure;
      }
      // Already now: the endpoint may only want a pause, and then the photo comes again.
      learned.set(key, effort);
    }
  }
}
