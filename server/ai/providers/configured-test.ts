/* Tests what the settings say, with our own servers started first. Neither test fails: that is its answer. */
import type { ConnectionTestResult } from '../../../common/ai/readiness';
import { errorText } from '../../lib/error-text';
import { setting } from '../core/settings';
import { llamacppIdleSeconds } from '../llamacpp/readiness';
import { ensureLlamacppRunning } from '../llamacpp/router';
import { readRuntimeState } from '../llamacpp/runtime';
import { resolveOllamaUrl } from '../ollama/runtime';
import { runConnectionTest } from './connection-test';
import { askForModels, probeOllamaEndpoint } from './probes';
import { type ConfiguredStep, getProviderAndConfig } from './provider-config';
import { startOllamaIfPinned } from './vision-ollama';

const LLAMACPP_START_SECONDS = 8;

export async function testVisionConnection(verifyModel: boolean): Promise<ConnectionTestResult> {
  try {
    const step = getProviderAndConfig();
    await startOwnServer(step);
    return await runConnectionTest({
      provider: step.provider.name,
      ollamaUrl: resolveOllamaUrl(setting('ollamaUrl')),
      apiUrl: setting('aiApiUrl'),
      apiKey: step.config.apiKey,
      model: step.config.model,
      verifyModel,
    });
  } catch (error) {
    return { ok: false, error: errorText(error) };
  }
}

/** Only whether the extract step's server answers. */
export async function testExtractConnection(): Promise<ConnectionTestResult> {
  try {
    const step = getProviderAndConfig('extract');
    const { apiUrl, apiKey } = step.config;
    await startOwnServer(step);
    if (step.provider.name === 'ollama') {
      const { ok, models, error } = await probeOllamaEndpoint(apiUrl);
      return ok ? { ok, provider: 'ollama', models } : { ok, error };
    }
    const answer = await askForModels(apiUrl, apiKey);
    return 'error' in answer ? { ok: false, error: answer.error } : { ok: true, provider: 'api' };
  } catch (error) {
    return { ok: false, error: errorText(error) };
  }
}

async function startOwnServer(step: ConfiguredStep): Promise<void> {
  if (step.provider.name !== 'llamacpp') return startOllamaIfPinned(step);
  const { asset } = readRuntimeState();
  if (asset) await ensureLlamacppRunning(asset, LLAMACPP_START_SECONDS, llamacppIdleSeconds());
}
