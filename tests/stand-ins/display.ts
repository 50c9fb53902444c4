import { type ChildProcess, spawn } from 'node:child_process';

/** A screen that nobody sees, for visible windows on Linux. `name` is for `DISPLAY`. */
export async function startDisplay(): Promise<{ name: string; program: ChildProcess }> {
  const program = spawn('Xvfb', ['-noreset', '-displayfd', '3', '-screen', '0', '1600x1000x24'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const number = await new Promise((resolve, reject) => {
    program.on('error', reject);
    program.on('exit', () => reject(new Error('Xvfb has ended without a screen')));
    program.stdio[3]?.once('data', (data) => resolve(String(data).trim()));
  });
  return { name: `:${number}`, program };
}
