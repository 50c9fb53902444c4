import { expect, test } from 'vitest';
import { parseNetstatOwner } from '../core/port-owner';
import { isOnAnotherComputer } from './runtime';
import { killOllamaProcess, type Machine } from './takeover';

interface Case {
  platform: NodeJS.Platform;
  /** By a piece of the command line. */
  tools?: Record<string, { stdout?: string; stderr?: string }>;
  killError?: string;
  owner?: (done: string[]) => number | null;
}

const TRAY = 'taskkill /IM "ollama app.exe" /F';
const QUIT = `osascript -e 'quit app "Ollama"'`;
const service = {
  'get Parent': { stdout: '\r\nParentProcessId=4\r\n' },
  'Id=4 get': { stdout: 'Name=Services.exe' },
};
const serviceWithoutWmic = {
  wmic: { stderr: "'wmic' is not recognized" },
  "Id=7').ParentProcessId": { stdout: '4\r\n' },
  "Id=4').Name": { stdout: 'services.exe\r\n' },
};

test.each<[Case, string | undefined, string[]]>([
  [{ platform: 'linux' }, undefined, ['SIGTERM']],
  [{ platform: 'linux', killError: 'ESRCH' }, undefined, ['SIGTERM']],
  [{ platform: 'linux', killError: 'EPERM' }, 'permission', ['SIGTERM']],
  [
    { platform: 'linux', owner: (done) => (done.includes('SIGKILL') ? null : 7) },
    undefined,
    ['SIGTERM', 'SIGKILL'],
  ],
  [{ platform: 'linux', owner: () => 8 }, 'timeout', ['SIGTERM']],
  [
    { platform: 'darwin', killError: 'EPERM', tools: { osascript: { stderr: '(-1743)' } } },
    'tcc-denied',
    [QUIT, 'SIGTERM'],
  ],
  [{ platform: 'darwin', killError: 'EPERM' }, 'permission', [QUIT, 'SIGTERM']],
  [{ platform: 'win32', tools: service }, 'service', []],
  [{ platform: 'win32', tools: serviceWithoutWmic }, 'service', []],
  [
    { platform: 'win32', tools: { '/PID': { stderr: 'Access is denied.' } } },
    'permission',
    [TRAY, 'taskkill /PID 7 /T /F'],
  ],
  [{ platform: 'win32', owner: () => 7 }, 'timeout', [TRAY, 'taskkill /PID 7 /T /F']],
  [{ platform: 'aix' }, 'unsupported', []],
])(
  'ending a foreign Ollama: %j gives %s',
  async ({ platform, tools = {}, killError, owner }, reason, steps) => {
    const done: string[] = [];
    let now = 0;
    const machine: Machine = {
      platform,
      clock: { random: () => 0, now: () => now, sleep: async (ms) => (now += ms) },
      portOwner: async () => owner?.(done) ?? null,
      async runTool(line) {
        if (!/^(wmic|powershell)/.test(line)) done.push(line);
        const { stdout = '', stderr = '' } =
          Object.entries(tools).find(([piece]) => line.includes(piece))?.[1] ?? {};
        return { error: stderr ? new Error('Command failed') : null, stdout, stderr };
      },
      kill(_, signal) {
        done.push(signal);
        if (killError) throw Object.assign(new Error(killError), { code: killError });
      },
    };
    expect(await killOllamaProcess(7, 11434, machine)).toEqual(reason ? { ok: false, reason } : { ok: true });
    expect(done).toEqual(steps);
  },
);

test('netstat is read in any language, past clients of the port and closed connections', () => {
  const output = [
    '  TCP    127.0.0.1:50000   127.0.0.1:11434   HERGESTELLT   11',
    '  TCP    127.0.0.1:11434   127.0.0.1:50001   WARTEND       0',
    '  TCP    127.0.0.1:11434   0.0.0.0:0         ABHÖREN       42',
  ].join('\r\n');
  expect([parseNetstatOwner(output, 11434), parseNetstatOwner(output, 1434)]).toEqual([42, null]);
});

test('tells this computer from another', () => {
  const here = ['http://localhost:11434', 'http://127.0.0.2', 'http://[::1]:1', 'http://0.0.0.0:11434', ''];
  const there = ['http://203.0.113.5:11434', 'https://localhost.example.com', 'http://127.0.0.1.example.com'];
  expect([...here, ...there].filter(isOnAnotherComputer)).toEqual(there);
});
