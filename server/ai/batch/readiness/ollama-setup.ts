import { baseUrl } from '../../../../common/ai/endpoints';
import type { OllamaSetupStatus } from '../../../../common/ai/readiness';
import { setting } from '../../core/settings';
import { ensureOllamaRunning } from '../../ollama/ollama-server';
import { getProviderAndConfig } from '../../providers/provider-config';
import { checkConfiguredModelsPresent } from './model-presence';

const START_SECONDS = 5;

const NOTHING_MISSING: OllamaSetupStatus = {
  ollamaRunning: true,
  visionModelFound: true,
  extractModelFound: true,
  visionModel: '',
  extractModel: '',
  ollamaUrl: '',
};

/** What the user still has to install. Starts Ollama when it does not answer; other providers lack nothing. */
export async function checkOllamaSetup(): Promise<OllamaSetupStatus> {
  const { provider, config } = getProviderAndConfig();
  if (provider.name !== 'ollama') return NOTHING_MISSING;

  const extract = getProviderAndConfig('extract');
  const extractCounts = setting('extractSeparateModel') === 'true' && extract.provider.name === 'ollama';
  const ollamaUrl = baseUrl(config.apiUrl);
  const { ready, spawnAttempted } = await ensureOllamaRunning(ollamaUrl, START_SECONDS);
  const presence = ready ? await checkConfiguredModelsPresent() : undefined;
  return {
    ollamaRunning: presence?.reachable ?? false,
    visionModelFound: presence?.visionModelFound ?? false,
    extractModelFound: presence?.extractModelFound ?? false,
    visionModel: config.model,
    extractModel: extractCounts ? extract.config.model : '',
    ollamaUrl,
    autoStartTriggered: spawnAttempted,
  };
}
