/* Starts Ollama when it is needed, and stops the one that it started and no other. */

import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { baseUrl } from '../../../common/ai/endpoints';
import type { ServerStartResult } from '../../../common/ai/readiness';
import { debugError, debugLog } from '../../lib/logger/debug-log';
import { spawnConsole } from '../../lib/process-gateway';
import { createFlights } from '../../lib/turns/one-flight';
import { sleep } from '../../lib/waits';
import { runTool } from '../core/port-owner';
import { endWithThisProgram } from '../core/tether';
import { pingOllama } from './ollama-api';
import { isOnAnotherComputer, resolveOllamaSpawn } from './runtime';

export { pingOllama };

const NOT_STARTED: ServerStartResult = { ready: false, spawnAttempted: false };
/** Until the system lets go of the program's file, which may be about to be deleted. */
const RELEASE_MS = 300;

const starts = createFlights<ServerStartResult>();
/**
 * Oldest first. A second one is started while the first is slow to answer, finds the port taken and ends: the
 * first must still be known as ours then.
 */
const ourServers = new Set<ChildProcess>();

/** Never fails. Whoever comes while a start is under way gets the result of that one. */
export async function ensureOllamaRunning(url: string, maxWaitSeconds = 15): Promise<ServerStartResult> {
  if (await pingOllama(url)) return { ready: true, spawnAttempted: false };
  if (isOnAnotherComputer(url)) return NOT_STARTED;
  if (starts.has('ollama')) debugLog('ai', '[ensureOllamaRunning] Waiting for in-flight spawn attempt…');
  return starts.join('ollama', () => start(baseUrl(url), maxWaitSeconds));
}

export function getOurSpawnedPid(): number | null {
  return [...ourServers].at(-1)?.pid ?? null;
}

export async function stopOurSpawnedOllama(): Promise<void> {
  if (ourServers.size === 0) return;
  const servers = [...ourServers];
  // One that starts meanwhile is not forgotten.
  ourServers.clear();
  await Promise.all(
    servers.map(async (server) => {
      // There a signal ends the parent alone, and its model stays in the graphics card.
      if (process.platform === 'win32') await runTool(`taskkill /PID ${server.pid} /T /F`);
      // Not by its number, which may be another program's by now.
      server.kill();
    }),
  );
  await sleep(RELEASE_MS);
}

async function start(url: string, maxWaitSeconds: number): Promise<ServerStartResult> {
  debugLog('ai', `[ensureOllamaRunning] Spawning ollama serve (target: ${url})…`);
  try {
    await spawnServer();
  } catch (error) {
    debugError('ai', '[ensureOllamaRunning] Failed to spawn ollama serve', String(error));
    return NOT_STARTED;
  }
  for (let second = 1; second <= maxWaitSeconds; second++) {
    await sleep(1000);
    if (await pingOllama(url)) {
      debugLog('ai', `[ensureOllamaRunning] Ollama is ready after ${second}s`);
      return { ready: true, spawnAttempted: true };
    }
  }
  debugError('ai', `[ensureOllamaRunning] Ollama did not respond after ${maxWaitSeconds}s`);
  return { ready: false, spawnAttempted: true };
}

async function spawnServer(): Promise<void> {
  const { command, args, env } = resolveOllamaSpawn();
  // Not detached: on Windows the programs that it starts in turn then share its hidden console.
  const child = spawnConsole(command, args, { stdio: 'ignore', env: { ...process.env, ...env } });
  // A missing program is only told by an event.
  await once(child, 'spawn');
  endWithThisProgram(child);
  child.unref();
  child.on('error', (error) => debugError('ai', `[ensureOllamaRunning] spawn error: ${error.message}`));

  ourServers.add(child);
  child.once('exit', () => ourServers.delete(child));
}
