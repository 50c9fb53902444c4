import type { PreflightResult, ServerStartResult } from '../../../../common/ai/readiness';
import { getPortOwnerPid } from '../../core/port-owner';
import { LLAMACPP_PORT } from '../../llamacpp/address';
import { entryById, entryStatus, modelsDir } from '../../llamacpp/catalogue';
import { assertPresetSafePath } from '../../llamacpp/preset';
import { llamacppIdleSeconds } from '../../llamacpp/readiness';
import { ensureLlamacppRunning, getOurSpawnedLlamacppPid } from '../../llamacpp/router';
import { warmEntry } from '../../llamacpp/router-client';
import { readRuntimeState, verifyRuntimeManifest } from '../../llamacpp/runtime';
import { getProviderAndConfig } from '../../providers/provider-config';
import { blocked } from './blocked';

const START_WAIT_SECONDS = 20;

/**
 * Nothing when no step uses llama.cpp. What the user can mend is looked at before anything is started. The models
 * are loaded here, so that the first file does not pay for that out of its own time.
 */
export async function preflightLlamacpp(): Promise<PreflightResult | undefined> {
  const steps = [getProviderAndConfig(), getProviderAndConfig('extract')];
  const ids = new Set(
    steps.filter(({ provider }) => provider.name === 'llamacpp').map(({ config }) => config.model),
  );
  if (ids.size === 0) return undefined;

  try {
    assertPresetSafePath(modelsDir());
  } catch {
    return blocked('llamacpp-path-unsupported', 'llamacpp model store path unsupported', modelsDir());
  }
  const { installed, asset, backend } = readRuntimeState();
  if (!installed || !asset || !(await verifyRuntimeManifest(asset))) {
    return blocked('llamacpp-not-provisioned', 'llamacpp runtime not provisioned');
  }
  for (const id of ids) {
    const entry = entryById(id);
    if (!entry || !entryStatus(entry).installed) {
      return blocked('llamacpp-model-missing', `llamacpp entry missing: ${id}`, id);
    }
  }

  const started = await ensureLlamacppRunning(asset, START_WAIT_SECONDS, llamacppIdleSeconds());
  if (!started.ready) return whyNotStarted(started);
  for (const id of ids) {
    const warmed = await warmEntry(id, backend);
    if (warmed.kind === 'load-failed') {
      return blocked('llamacpp-model-load-failed', `llamacpp entry failed to load: ${id}`, warmed.reason);
    }
    if (warmed.kind !== 'ok')
      return blocked('llamacpp-start-timeout', `llamacpp entry not loaded in time: ${id}`, id);
  }
  return { ok: true };
}

async function whyNotStarted({ failure }: ServerStartResult): Promise<PreflightResult> {
  const owner = await getPortOwnerPid(LLAMACPP_PORT);
  if (owner !== null && owner !== getOurSpawnedLlamacppPid()) {
    const note = `foreign owner PID ${owner} on ${LLAMACPP_PORT} — llamacpp-port-occupied`;
    return blocked('llamacpp-port-occupied', note, String(owner));
  }
  const stderr = failure?.kind === 'spawn-failed' ? failure.stderr : undefined;
  return blocked('llamacpp-start-timeout', `llamacpp start failed: ${failure?.kind ?? 'unknown'}`, stderr);
}
