/* Keeps one router running with the current preset. Only a process that is provably ours is ever ended. */

import type { ServerStartResult } from '../../../common/ai/readiness';
import { getLogger } from '../../lib/logger/registry';
import { createFlights } from '../../lib/turns/one-flight';
import { pollUntil } from '../../lib/waits';
import { entryStatus, installedEntries } from './catalogue';
import { presetHash, writePreset } from './preset';
import { clearProcessRecord, readProcessRecord, recordProcess, recordStillOurs } from './process-record';
import { probeHealth } from './router-client';
import { endProcess, type RouterProcess, spawnRouter } from './router-process';
import { ensureApiKey, resolveLlamacppSpawn } from './spawn-plan';

export const DEFAULT_IDLE_SECONDS = 300;
const HEALTH_POLL_MS = 500;
/** A router that fails this early could not start; it is not merely slow. */
const IMMEDIATE_EXIT_MS = 1500;

const starts = createFlights<ServerStartResult>();
let spawned: RouterProcess | undefined;

/**
 * Adopts the router that answers, or starts one. Whoever calls meanwhile gets the same result. Throws a
 * `PresetPathError` for a data folder that the preset cannot name.
 */
export function ensureLlamacppRunning(
  asset: string,
  waitSeconds = 20,
  idleSeconds = DEFAULT_IDLE_SECONDS,
): Promise<ServerStartResult> {
  return starts.join('router', async () => {
    const entries = installedEntries();
    const preset = writePreset(asset, { entries, draftPresent: (entry) => entryStatus(entry).draftPresent });
    const hash = presetHash(preset);
    return (await adoptOrMakeRoom(hash)) ?? start(asset, hash, waitSeconds, idleSeconds);
  });
}

/** Returns when the router has let go of its files, or after ten seconds. Never fails. */
export async function stopOurSpawnedLlamacpp(): Promise<void> {
  const record = readProcessRecord();
  // Our own child needs no proof, and has no record yet in its first moment.
  const child = spawned?.isRunning() ? spawned.pid : undefined;
  const pid = child ?? (record && (await recordStillOurs(record)) ? record.pid : undefined);
  if (pid !== undefined) {
    getLogger('ai').info(`llamacpp: stopping recorded router ${pid}.`);
    await endProcess(pid);
  }
  // Unless a start during the wait has written a record of its own.
  if ([pid, record?.pid].includes(readProcessRecord()?.pid)) clearProcessRecord();
}

export function getOurSpawnedLlamacppPid(): number | null {
  return readProcessRecord()?.pid ?? null;
}

/** Gives nothing when a new router is needed; one of ours that stood in its way is gone by then. */
async function adoptOrMakeRoom(wantedHash: string): Promise<ServerStartResult | undefined> {
  const log = getLogger('ai');
  const record = readProcessRecord();
  const health = await probeHealth();
  if (health !== 'down') {
    const isStale = record && record.presetHash !== wantedHash && (await recordStillOurs(record));
    if (!isStale) return { ready: health === 'ready', spawnAttempted: false };
    log.info('llamacpp: preset changed since spawn; restarting the router.');
    await endProcess(record.pid);
  } else if (record && (await recordStillOurs(record))) {
    log.info(`llamacpp: reaping wedged recorded process ${record.pid}.`);
    await endProcess(record.pid);
  }
  clearProcessRecord();
}

async function start(
  asset: string,
  hash: string,
  waitSeconds: number,
  idleSeconds: number,
): Promise<ServerStartResult> {
  const router = spawnRouter(resolveLlamacppSpawn(asset, ensureApiKey(asset), idleSeconds));
  spawned = router;
  if (router.pid !== undefined) await recordProcess(router.pid, asset, hash);

  const windowEnd = Date.now() + IMMEDIATE_EXIT_MS;
  const look = async () => {
    if (router.hasFailed() && Date.now() < windowEnd) return 'failed';
    return (await probeHealth()) === 'ready' && 'ready';
  };
  const waited = await pollUntil(look, { everyMs: HEALTH_POLL_MS, timeoutMs: waitSeconds * 1000 });
  // A slow router goes on starting, and a later call adopts it.
  if (waited.outcome !== 'done')
    return { ready: false, spawnAttempted: true, failure: { kind: 'start-timeout' } };
  if (waited.value === 'ready') return { ready: true, spawnAttempted: true };
  clearProcessRecord();
  return {
    ready: false,
    spawnAttempted: true,
    failure: { kind: 'spawn-failed', stderr: router.lastWords() },
  };
}
