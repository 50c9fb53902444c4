import { fork } from 'node:child_process';
import { join } from 'node:path';
import { isReady } from './build.mjs';
import { giveUp, root, run } from './prepare.mjs';
import { threadPool } from './thread-pool.mjs';

if (!isReady()) {
  const running = await describeRunning();
  if (running) {
    console.log(`${running}\nIt has been updated since it was started. Close it, then start it again.`);
    process.exit();
  }
  // In a process of its own, so that the tools of the build do not stay in memory while the window is open.
  run(process.execPath, ['tools/build.mjs'], { shell: false });
}

// The page can ask for a restart. The next program starts when the one before it has left its port and its files.
let outcome;
do outcome = await runShell();
while (outcome.isRestart);
process.exit(outcome.code ?? 1);

/**
 * The build would take away the files of a program that is running, which loads many of them only when it needs them.
 * The last build knows how to find it.
 * @returns {Promise<string | undefined>}
 */
async function describeRunning() {
  const module = new URL('../dist/server/services/storage/single-instance.js', import.meta.url).href;
  const lastBuild = await import(module).catch(() => undefined);
  // A full disk may have left it empty.
  return lastBuild?.describeRunning?.();
}

function runShell() {
  const shell = fork(join(root, 'dist/desktop/main.js'), {
    execArgv: ['--enable-source-maps'],
    env: { ...process.env, ...threadPool },
  });
  const signals = ['SIGINT', 'SIGTERM', 'SIGHUP'];
  // On Windows the shell hears Ctrl+C by itself, and a signal from here would end it on the spot.
  /** @param {NodeJS.Signals} signal */
  const forward = (signal) => process.platform === 'win32' || shell.kill(signal);
  for (const signal of signals) process.on(signal, forward);
  shell.on('error', ({ message }) =>
    giveUp(`${message}\nNode.js may have been updated: start Corvalo again.`),
  );
  /** @type {unknown} */
  let lastWord;
  /** @type {NodeJS.Timeout | undefined} */
  let patience;
  return new Promise((resolve) => {
    /** @param {number | null} [code] */
    const end = (code) => {
      clearTimeout(patience);
      for (const signal of signals) process.off(signal, forward);
      resolve({ code: code ?? lastWord, isRestart: lastWord === 'restart' });
    };
    // It is done, and says "restart" or its exit code. A read that never ends would keep it, and one from a share that
    // does not answer keeps it even when it is killed.
    shell.on('message', (message) => {
      lastWord = message;
      patience = setTimeout(() => {
        shell.kill('SIGKILL');
        // Most are gone in a moment, and their port is free only then.
        patience = setTimeout(end, 2000);
      }, 5000);
    });
    shell.on('exit', end);
  });
}
