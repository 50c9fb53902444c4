import type { PreflightResult } from '../../../common/ai/readiness';
import { fetchJson } from '../client/api';
import { createStore, useField } from '../view/store';

export interface AiPreflightState {
  starting: boolean;
  /** Without a code when the server could not be asked. */
  failure: PreflightResult | null;
  /** The text to show while `starting`. */
  startingKey: string;
}

const IDLE_PREFLIGHT_STATE = { starting: false, failure: null };

const preflight = createStore<Omit<AiPreflightState, 'startingKey'>>(IDLE_PREFLIGHT_STATE);
let checks = 0;

/**
 * Asks whether the AI can run now. The server starts a local model for it, which may take minutes. Never throws: a
 * failure becomes the page's dialog. A question that breaks off counts as a "yes" when the server `hasWork`: it goes on
 * with that, and its card tells how.
 */
export async function checkPreflight(hasWork = async () => false): Promise<boolean> {
  const check = ++checks;
  preflight.set({ starting: true, failure: null });
  const result = await fetchJson<PreflightResult>('/api/ai/preflight', { method: 'POST' }).catch(
    async () => ({ ok: await hasWork() }),
  );
  // A failure is always shown, or somebody's work would be dropped without a word.
  preflight.set({ ...(check === checks && { starting: false }), ...(!result.ok && { failure: result }) });
  return result.ok;
}

function clearFailure(): void {
  preflight.set({ failure: null });
}

export function useAiPreflight(provider: string | undefined) {
  const state: AiPreflightState = {
    starting: useField(preflight, 'starting'),
    failure: useField(preflight, 'failure'),
    startingKey: preflightStartingKey(provider),
  };
  return { state, clearFailure };
}

function preflightStartingKey(provider: string | undefined): string {
  if (provider === 'llamacpp') return 'ai:preflight.startingLlamacpp';
  return provider === 'ollama' ? 'ai:preflight.starting' : 'ai:preflight.startingGeneric';
}
