/* Which Ollama is meant. The address and the program are both decided here, so that they cannot drift apart. */
import { hostname, networkInterfaces } from 'node:os';
import { join } from 'node:path';
import { parseEndpoints } from '../../../common/ai/endpoints';
import {
  type OllamaRuntimeSource,
  PINNED_OLLAMA_HOST,
  PINNED_OLLAMA_URL,
  PINNED_OLLAMA_VERSION,
} from '../../../common/ai/ollama';
import { getAppDataDir } from '../../lib/app-data-dir';
import { setting } from '../core/settings';

export const OLLAMA_PORT = 11434;

interface OllamaSpawnSpec {
  command: string;
  args: string[];
  /** On top of our own environment. */
  env?: Record<string, string>;
}

export function getOllamaRuntimeSource(): OllamaRuntimeSource {
  return setting('ollamaRuntimeSource') === 'pinned' ? 'pinned' : 'system';
}

/** One address, or the list that the setting holds. */
export function resolveOllamaUrl(configuredUrl: string): string {
  if (getOllamaRuntimeSource() === 'pinned') return PINNED_OLLAMA_URL;
  return parseEndpoints(configuredUrl).map(fullOllamaUrl).join(';');
}

/** People type "nas:11434", or add the path that other programs ask for. */
export function fullOllamaUrl(typed: string): string {
  const url = /^https?:\/\//i.test(typed) ? typed : `http://${typed}`;
  return url.replace(/(?<=:11434)\/(v1|api)\/*$/, '');
}

export function resolveOllamaSpawn(): OllamaSpawnSpec {
  return getOllamaRuntimeSource() === 'pinned'
    ? { command: pinnedOllamaBinaryPath(), args: ['serve'], env: { OLLAMA_HOST: PINNED_OLLAMA_HOST } }
    : { command: 'ollama', args: ['serve'] };
}

export function pinnedOllamaDir(): string {
  return join(getAppDataDir(), `ollama-${PINNED_OLLAMA_VERSION}`);
}

export function pinnedOllamaBinaryPath(platform = process.platform): string {
  return join(pinnedOllamaDir(), platform === 'win32' ? 'ollama.exe' : 'ollama');
}

/** Nothing that is started or ended here helps a server there. */
export function isOnAnotherComputer(url: string): boolean {
  const host = URL.canParse(url) ? new URL(url).hostname.replace(/^\[|\]$/g, '') : '';
  if (/^(|(.+\.)?localhost|127(\.\d+){3}|0\.0\.0\.0|::1?)$/.test(host)) return false;
  const name = hostname().toLowerCase();
  const addresses = Object.values(networkInterfaces()).flatMap((all = []) =>
    all.map(({ address }) => address),
  );
  return ![name, `${name}.local`, ...addresses].includes(host);
}
