import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { buildSync } from 'esbuild';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { spawnConsole } from '../process-gateway';
import { type Run, runApart } from './run-apart';

vi.mock('../process-gateway', { spy: true });

const node = (script: string, timeout = 60_000): Run => ({
  program: process.execPath,
  args: ['-e', script],
  timeout,
});

it('tells how a program ended, and all that it printed', async () => {
  const [good, bad, missing, impossible] = await Promise.all([
    runApart(node('process.stdout.write(Buffer.alloc(3_000_000, 255)); console.error("hm")')),
    runApart(node('console.error("x".repeat(3_000_000)); process.exitCode = 3')),
    runApart({ program: '/none', args: [], timeout: 1000 }),
    runApart(node('\0')),
  ]);
  expect(good).toMatchObject({ code: 0, stderr: 'hm\n' });
  expect(good.stdout.equals(Buffer.alloc(3_000_000, 255))).toBe(true);
  expect([bad.code, bad.stderr.length < 100_000, bad.stderr.slice(0, 3)]).toEqual([3, true, 'xxx']);
  expect(missing.failure).toMatch(/none.*ENOENT/);
  expect(impossible.failure).toMatch('null bytes');
});

it('kills a program when its time is over, though it would not end', async () => {
  const stubborn = 'process.on("SIGTERM", () => {}); setInterval(() => {}, 1000)';
  expect(await runApart(node(stubborn, 2000))).toMatchObject({ code: null });
});

describe('a started program', () => {
  // It holds a connection until it has really ended.
  const server = createServer();
  const connected = async () => ((await once(server, 'connection')) as [Socket])[0].on('error', () => {});
  let endless: string;

  beforeAll(async () => {
    await once(server.listen(0, '127.0.0.1'), 'listening');
    const { port } = server.address() as AddressInfo;
    endless = `process.on('SIGTERM', () => {}); require('net').connect(${port}, '127.0.0.1')`;
  });
  afterAll(() => server.close());

  it('ends with the process that started it, and is begun once more', async () => {
    const isOver = vi.fn();
    const first = connected();
    const outcome = runApart(node(endless)).finally(isOver);
    const [socket, second] = [await first, connected()];
    const runner = vi.mocked(spawnConsole).mock.results.at(-1)?.value as ChildProcess;
    runner.kill('SIGKILL');
    await once(socket, 'close');
    expect(isOver).not.toHaveBeenCalled();
    await second;
    const next = vi.mocked(spawnConsole).mock.results.at(-1)?.value as ChildProcess;
    next.kill('SIGKILL');
    await expect(outcome).rejects.toThrow('Cannot run programs: its process has ended (SIGKILL)');
    expect(await runApart(node('console.log(1)'))).toMatchObject({ code: 0 });
  });

  it.each(['SIGKILL', 'SIGTERM', 'exit'])('ends with our program: %s', async (way) => {
    const contents = `
      import { runApart } from './run-apart';
      void runApart(${JSON.stringify(node(endless))});
      process.stdin.once('data', () => process.exit());`;
    const [script] = buildSync({
      stdin: { contents, resolveDir: import.meta.dirname },
      ...{ bundle: true, platform: 'node', format: 'esm', write: false },
    }).outputFiles;
    const first = connected();
    const program = spawn(process.execPath, ['--input-type=module', '-e', script!.text], {
      stdio: ['pipe', 'inherit', 'inherit'],
    });
    const socket = await first;
    if (way === 'exit') program.stdin.write('now');
    else program.kill(way as NodeJS.Signals);
    await once(socket, 'close');
  });
});
