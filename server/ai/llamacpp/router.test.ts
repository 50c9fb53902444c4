import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { installLlamacppStandIn } from '../../../tests/stand-ins/models/llamacpp';
import { getAppDataDir } from '../../lib/app-data-dir';
import { closeDatabase } from '../../services/storage/database';
import { setSetting } from '../../services/storage/settings';
import { lookUpIdentity, readProcessRecord, recordProcess } from './process-record';
import { ensureLlamacppReady } from './readiness';
import { ensureLlamacppRunning, getOurSpawnedLlamacppPid, stopOurSpawnedLlamacpp } from './router';
import { warmEntry } from './router-client';
import { endProcess } from './router-process';

// The real port may belong to a Corvalo that runs on this computer.
vi.mock('./address', async () => {
  const port = await (await import('../../../tests/stand-ins/models/ollama-script')).freePort();
  return { LLAMACPP_PORT: port, LLAMACPP_ROOT_URL: `http://127.0.0.1:${port}` };
});

let standIn: ReturnType<typeof installLlamacppStandIn>;

const ensureRunning = (waitSeconds?: number) => ensureLlamacppRunning(standIn.asset, waitSeconds);
const isAlive = async (pid: number | null) => (await lookUpIdentity(pid!)) !== undefined;
const loads = () => standIn.journal('POST /models/load').map(({ body }) => body);

function changeRecord(change: object): void {
  const record = JSON.stringify({ ...readProcessRecord(), ...change });
  writeFileSync(join(getAppDataDir(), 'llamacpp-process.json'), record);
}

/** A process that an earlier run has recorded, and that answers on no port. */
async function recordedProcess(): Promise<number> {
  const child = spawn('sleep', ['600']);
  onTestFinished(() => void child.kill());
  await once(child, 'spawn');
  await recordProcess(child.pid!, standIn.asset, '0');
  return child.pid!;
}

beforeEach(() => {
  openMemoryDatabase();
  standIn = installLlamacppStandIn();
});

afterEach(async () => {
  vi.useRealTimers();
  await stopOurSpawnedLlamacpp();
  closeDatabase();
  rmSync(getAppDataDir(), { recursive: true, force: true });
});

describe('the router', () => {
  it('is started once for all callers, used from then on, and gone after the stop', async () => {
    const started = { ready: true, spawnAttempted: true };
    expect(await Promise.all([ensureRunning(), ensureRunning()])).toEqual([started, started]);
    expect(await ensureRunning()).toEqual({ ready: true, spawnAttempted: false });
    const pid = getOurSpawnedLlamacppPid();
    expect(standIn.journal('START').map((start) => start.pid)).toEqual([pid]);

    standIn.play({ health: 'loading', exitMs: 200 });
    expect(await ensureRunning()).toEqual({ ready: false, spawnAttempted: false });
    await stopOurSpawnedLlamacpp();
    expect([await isAlive(pid), getOurSpawnedLlamacppPid()]).toEqual([false, null]);
  });

  it('is replaced after a model was added, once the old one has let go of the port', async () => {
    standIn.play({ exitMs: 800 });
    await ensureRunning();
    const old = getOurSpawnedLlamacppPid();
    standIn.addModel('qwen25-q4km');
    expect(await ensureRunning()).toEqual({ ready: true, spawnAttempted: true });
    expect(await isAlive(old)).toBe(false);
    expect(await warmEntry('qwen25-q4km')).toEqual({ kind: 'ok' });
  });

  it('is left alone with a stale preset when it is not provably ours', async () => {
    await ensureRunning();
    changeRecord({ presetHash: 'stale', imageName: 'another' });
    expect(await ensureRunning()).toEqual({ ready: true, spawnAttempted: false });
  });

  it('is ended and replaced when it no longer answers', async () => {
    const wedged = await recordedProcess();
    expect(await ensureRunning()).toEqual({ ready: true, spawnAttempted: true });
    expect(await isAlive(wedged)).toBe(false);
  });

  it('is forced to end when it does not heed the request', async () => {
    standIn.play({ exitMs: 600_000 });
    await ensureRunning();
    const pid = getOurSpawnedLlamacppPid()!;
    await endProcess(pid, 100);
    expect(await isAlive(pid)).toBe(false);
  });

  it.each([
    ['is ours', {}, false],
    ['is from before the last boot', { bootAt: 1 }, true],
    ['names another program', { imageName: 'llama-server' }, true],
    ['names an earlier holder of the id', { startedAt: Date.now() - 60_000 }, true],
    ['has no start time', { startedAt: undefined }, true],
  ])('of an earlier run, whose record %s', async (_, change, survives) => {
    const pid = await recordedProcess();
    changeRecord(change);
    await stopOurSpawnedLlamacpp();
    expect([await isAlive(pid), getOurSpawnedLlamacppPid()]).toEqual([survives, null]);
  });

  it.each([
    ['#!/bin/sh\nprintf "a\\nb\\r\\n\\nc\\nd" >&2; exit 1', 'b | c | d'],
    ['#!/no/such/interpreter', ''],
  ])('tells why it could not start (%#)', async (program, stderr) => {
    // The clock stands still, so the exit is an immediate one on any machine.
    vi.useFakeTimers({ toFake: ['Date'] });
    writeFileSync(standIn.executable, program);
    expect((await ensureRunning()).failure).toEqual({ kind: 'spawn-failed', stderr });
    expect(getOurSpawnedLlamacppPid()).toBeNull();
  });

  it('goes on starting when the wait is over', async () => {
    standIn.play({ health: 'loading' });
    expect((await ensureRunning(0.1)).failure).toEqual({ kind: 'start-timeout' });
    expect(await isAlive(getOurSpawnedLlamacppPid())).toBe(true);
  });
});

describe('readiness', () => {
  it('loads the model once, and takes a sleeping one as ready', async () => {
    setSetting('llamacppSleepIdleSeconds', '0.01');
    await ensureLlamacppReady('llamacpp');
    await ensureLlamacppReady('llamacpp');
    expect(loads()).toEqual([{ model: 'qat-q4kxl' }]);
  });

  it('loads a text-only model for the extract step', async () => {
    standIn.addModel('qwen25-q4km');
    setSetting('extractLlamacppModel', 'qwen25-q4km');
    await ensureLlamacppReady('llamacpp', { step: 'extract' });
    expect(loads()).toEqual([{ model: 'qwen25-q4km' }]);
  });

  it('gives up on a broken model after one load, and tries it again the next time', async () => {
    standIn.play({ broken: ['qat-q4kxl'] });
    await expect(ensureLlamacppReady('llamacpp')).rejects.toMatchObject({
      code: 'provider-rejected',
      message: 'The llama.cpp model failed to load: load failed',
    });
    expect(loads()).toHaveLength(1);
    standIn.play({});
    await ensureLlamacppReady('llamacpp');
  });

  it('starts a router again that dies over the load', async () => {
    standIn.play({ loadMs: 3_600_000 });
    const ready = ensureLlamacppReady('llamacpp');
    await expect.poll(loads).toHaveLength(1);
    standIn.play({});
    process.kill(getOurSpawnedLlamacppPid()!, 'SIGKILL');
    await ready;
    expect(loads()).toHaveLength(2);
  });

  it('says that the router does not know a model', async () => {
    setSetting('llamacppModel', 'qwen3vl-2b-q8');
    await expect(ensureLlamacppReady('llamacpp')).rejects.toThrow(
      /failed to load: HTTP 404: .*File Not Found/,
    );
  });

  it('starts nothing for another provider, a text-only vision model or a missing runtime', async () => {
    await ensureLlamacppReady('ollama');
    rmSync(standIn.executable);
    await expect(ensureLlamacppReady('llamacpp')).rejects.toThrow('runtime is not downloaded yet');
    setSetting('llamacppModel', 'qwen25-q4km');
    await expect(ensureLlamacppReady('llamacpp')).rejects.toThrow('"qwen25-q4km" is a text-only model');
    expect(standIn.journal()).toEqual([]);
  });

  it('ends a long load at a stop, and at the end of its time', async () => {
    standIn.play({ loadMs: 3_600_000 });
    const stop = new AbortController();
    const ready = ensureLlamacppReady('llamacpp', { signal: stop.signal });
    await expect.poll(loads).toHaveLength(1);
    stop.abort();
    await expect(ready).rejects.toThrow('aborted');

    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const warming = warmEntry('qat-q4kxl', 'Metal');
    vi.advanceTimersByTime(180_000);
    expect(await warming).toMatchObject({ kind: 'timeout' });
  });
});
