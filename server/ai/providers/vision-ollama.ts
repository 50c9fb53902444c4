/* The Ollama of the vision step, where that step uses one. */
import { PINNED_OLLAMA_PORT } from '../../../common/ai/ollama';
import { ensureOllamaRunning } from '../ollama/ollama-server';
import { getOllamaRuntimeSource, OLLAMA_PORT } from '../ollama/runtime';
import { type ConfiguredStep, getProviderAndConfig } from './provider-config';

const PINNED_START_SECONDS = 8;

export async function tryRestartOllama(): Promise<boolean> {
  const { provider, config } = getProviderAndConfig();
  return provider.name === 'ollama' && (await ensureOllamaRunning(config.apiUrl)).ready;
}

/** An address without a port means Ollama's own, never that of its scheme. */
export function getOllamaPort(): number {
  const { provider, config } = getProviderAndConfig();
  if (provider.name !== 'ollama') return OLLAMA_PORT;
  const port = URL.canParse(config.apiUrl) ? Number(new URL(config.apiUrl).port) : 0;
  return port || (getOllamaRuntimeSource() === 'pinned' ? PINNED_OLLAMA_PORT : OLLAMA_PORT);
}

/** Nobody but us starts the pinned Ollama. If it does not come up, the request that follows says so. */
export async function startOllamaIfPinned({ provider, config }: ConfiguredStep): Promise<void> {
  if (provider.name !== 'ollama' || getOllamaRuntimeSource() !== 'pinned') return;
  await ensureOllamaRunning(config.apiUrl, PINNED_START_SECONDS);
}
