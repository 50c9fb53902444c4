/* The built desktop program as a process of its own, with its window. */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { openSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { pollUntil } from '../../server/lib/waits';
import { processesOf, signal } from './processes';
import type { World } from './world';

export type Program = ReturnType<typeof createProgram>;

const START_LIMIT_MS = 90_000;
const LEFTOVER_LIMIT_MS = 20_000;

export function createProgram(root: string, { folder, address, environment, ollama, random, say }: World) {
  const output = openSync(join(folder, 'console.txt'), 'a');
  let child: ChildProcess | undefined;

  /** Rejects unless the program has agreed. */
  async function ask<Answer>(method: string, path: string, body?: object): Promise<Answer> {
    const headers = { 'Content-Type': 'application/json' };
    const answer = await fetch(address + path, { method, headers, body: body && JSON.stringify(body) });
    const text = await answer.text();
    if (!answer.ok) throw new Error(`${method} ${path}: ${answer.status} ${text}`);
    return answer.headers.get('content-type')?.includes('json') ? JSON.parse(text) : (text as Answer);
  }

  const program = {
    ask,
    /** From the user's answer about the interrupted jobs to the program's end. */
    isResumed: false,
    /** Ends that nobody asked for. */
    crashes: [] as string[],
    leftovers: [] as string[],
    /** How many ends met such a process. One that was never there cannot be left. */
    running: { 'a portal’s Chrome': 0, 'a model server': 0 },

    /** With its clock so far ahead. */
    async start(aheadMs = 0) {
      const shortPauses = ['--import', join(root, 'tests/endurance/short-pauses.mjs')];
      const started = spawn(process.execPath, [...shortPauses, join(root, 'dist/desktop/main.js')], {
        env: { ...environment, ENDURANCE_AHEAD_MS: `${aheadMs}` },
        stdio: ['ignore', output, output],
      });
      child = started.once('exit', (code) => {
        if (started.killed) return;
        program.crashes.push(`exit ${code}`);
        say(`FAULT: the program ended by itself (${code})`);
      });
      const answers = () => ask('GET', '/api/jobs/interrupted').catch(() => undefined);
      const waited = await pollUntil(answers, { everyMs: 100, timeoutMs: START_LIMIT_MS });
      if (waited.outcome !== 'done') throw new Error('The program did not start');
      // A person reads the question first, and may edit meanwhile.
      await sleep(random() * 3000);
      await ask('POST', '/api/jobs/interrupted/resume', {});
      program.isResumed = true;
    },

    /** The signal has left when this returns. Only the program gets it; what it started must end by itself. */
    async end(how: NodeJS.Signals) {
      program.isResumed = false;
      // The look takes a while, and a kill is aimed at this very moment.
      if (how === 'SIGKILL') child?.kill('SIGSTOP');
      const met = processesOf(folder);
      if (met.some(({ command }) => command.includes('.profile_'))) program.running['a portal’s Chrome']++;
      if (met.some(({ pid }) => ollama.starts().includes(pid))) program.running['a model server']++;
      if (child?.kill(how)) await once(child, 'exit');
      await pollUntil(() => processesOf(folder).length === 0, { everyMs: 200, timeoutMs: LEFTOVER_LIMIT_MS });
      for (const { pid, command } of processesOf(folder)) {
        say(`FAULT: left after ${how}: ${command.slice(0, 200)}`);
        program.leftovers.push(command.slice(0, 200));
        signal(pid, 'SIGKILL');
      }
    },
  };
  return program;
}
