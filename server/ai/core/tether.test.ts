import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { buildSync } from 'esbuild';
import { expect, it, onTestFinished } from 'vitest';

it.skipIf(process.platform === 'win32')('ends a model server when the program is killed', async () => {
  const contents = `
    import { spawn } from 'node:child_process';
    import { endWithThisProgram } from './tether';
    const server = spawn('sleep', ['600'], { stdio: 'inherit' });
    endWithThisProgram(server);
    console.log(server.pid);`;
  const stdin = { contents, resolveDir: import.meta.dirname };
  const [script] = buildSync({ stdin, bundle: true, platform: 'node', write: false }).outputFiles;
  const program = spawn(process.execPath, ['-e', script!.text], { stdio: ['ignore', 'pipe', 'inherit'] });
  const pid = Number(await once(program.stdout, 'data'));
  onTestFinished(() => void (program.stdout.readableEnded || process.kill(pid)));
  expect(process.kill(pid, 0)).toBe(true);
  program.kill('SIGKILL');
  // The server holds this pipe too, so it ends only with both.
  await once(program.stdout, 'end');
});
