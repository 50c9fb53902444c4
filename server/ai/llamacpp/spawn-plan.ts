import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { LLAMACPP_PORT } from './address';
import { presetPath } from './preset';
import { llamacppBinaryPath, pinnedLlamacppDir } from './runtime';

export interface SpawnPlan {
  command: string;
  args: string[];
  /** On top of our own environment. */
  env: Record<string, string>;
}

/**
 * The token that keeps web pages in the user's browser away from the router's port. It stays with the runtime,
 * so that a router left from an earlier run still accepts it.
 */
export function ensureApiKey(asset: string): string {
  const path = join(pinnedLlamacppDir(asset), 'api-key');
  const stored = existsSync(path) ? readFileSync(path, 'utf8').trim() : '';
  if (stored) return stored;
  const token = randomBytes(32).toString('hex');
  mkdirSync(pinnedLlamacppDir(asset), { recursive: true });
  // Only a new file takes the mode.
  rmSync(path, { force: true });
  writeFileSync(path, token, { mode: 0o600 });
  return token;
}

/** Naming no model is what makes the server a router. */
export function resolveLlamacppSpawn(asset: string, token: string, idleSeconds: number): SpawnPlan {
  const options = {
    '--models-preset': presetPath(asset),
    '--host': '127.0.0.1',
    '--port': String(LLAMACPP_PORT),
    '--models-max': '2',
    '--sleep-idle-seconds': String(idleSeconds),
  };
  return {
    command: llamacppBinaryPath(asset),
    args: [...Object.entries(options).flat(), '--jinja', '--no-ui'],
    // Each model runs in a process with a port of its own, which inherits this but not the option `--api-key`.
    env: {
      LLAMA_API_KEY: token,
      // Megabytes for finished prompts, by default 8192, though no other photo can use them. With none at all they would
      // stay in the context that requests share, and leave no room for the next picture.
      LLAMA_ARG_CACHE_RAM: '256',
    },
  };
}
