/*
 * Whether the configured models can work now, asked before a batch touches any file. Starts what has to be
 * started; never ends a process, and never asks the user.
 */
import { PINNED_OLLAMA_PORT } from '../../../../common/ai/ollama';
import type { PreflightResult } from '../../../../common/ai/readiness';
import { getPortOwnerPid } from '../../core/port-owner';
import type { ProviderConfig } from '../../core/provider';
import { isTextOnly } from '../../ollama/ollama-api';
import { ensureOllamaRunning, getOurSpawnedPid } from '../../ollama/ollama-server';
import { isPinnedProvisioned } from '../../ollama/pinned';
import { getOllamaRuntimeSource, isOnAnotherComputer } from '../../ollama/runtime';
import { getProviderAndConfig } from '../../providers/provider-config';
import { getOllamaPort } from '../../providers/vision-ollama';
import { blocked } from './blocked';
import { checkConfiguredModelsPresent, type ModelPresence } from './model-presence';
import { preflightLlamacpp } from './preflight-llamacpp';

/** Names the first thing that blocks the run. */
export async function preflightAi(): Promise<PreflightResult> {
  const llamacpp = await preflightLlamacpp();
  if (llamacpp) return llamacpp;
  const { provider, config, isKeyLocked } = getProviderAndConfig();
  if (isKeyLocked || getProviderAndConfig('extract').isKeyLocked)
    return blocked('api-key-locked', 'the API key is locked');
  return provider.name === 'ollama' ? preflightOllama(config) : { ok: true };
}

async function preflightOllama({ apiUrl: url, model }: ProviderConfig): Promise<PreflightResult> {
  const isPinned = getOllamaRuntimeSource() === 'pinned';
  if (isPinned && !isPinnedProvisioned())
    return blocked('pinned-not-provisioned', 'pinned binary not provisioned');

  const { ready, spawnAttempted } = await ensureOllamaRunning(url);
  if (ready) {
    const missing = modelMissingResult(await checkConfiguredModelsPresent());
    if (missing) return missing;
    // Many an Ollama leaves the picture out for such a model, which then invents one.
    return (await isTextOnly(url, model))
      ? blocked('model-blind', `text-only: ${model}`, model)
      : { ok: true };
  }
  if (isOnAnotherComputer(url)) {
    return blocked('start-timeout', `no answer from ${url}`, `Cannot connect to Ollama at ${url}`);
  }
  if (!spawnAttempted) {
    return isPinned
      ? blocked('pinned-provision-failed', 'pinned spawn not attempted — pinned-provision-failed')
      : blocked('not-installed', 'spawn not attempted — not-installed');
  }

  const owner = await getPortOwnerPid(getOllamaPort());
  if (owner === null || owner === getOurSpawnedPid()) {
    return blocked(isPinned ? 'pinned-provision-failed' : 'start-timeout', 'spawn attempted but not ready');
  }
  const note = `foreign owner PID ${owner}`;
  return isPinned
    ? blocked(
        'pinned-port-occupied',
        `${note} on ${PINNED_OLLAMA_PORT} — pinned-port-occupied`,
        String(owner),
      )
    : blocked('foreign-owner', `${note} — foreign-owner`, String(owner));
}

/** A list that cannot be read does not block the run. */
function modelMissingResult(check: ModelPresence): PreflightResult | undefined {
  if (!check.reachable || (check.visionModelFound && check.extractModelFound)) return undefined;
  const model = check.visionModelFound ? check.extractModel : check.visionModel;
  return blocked('model-missing', `model missing: ${model}`, model);
}
