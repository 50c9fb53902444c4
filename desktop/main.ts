import { readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import { getAppDataDir } from '../server/lib/app-data-dir';
import { resolveLogDir } from '../server/lib/logger/log-files';
import { programFile } from '../server/lib/program-dir';
import { createEnding } from './ending';
import { showMessage } from './machine/native-dialogs';
import { createFailureNets, registerProcessHandlers } from './start/startup-failure';

const appVersion = readVersion();
process.env.CVO_APP_VERSION = appVersion;
/** The address of the page's development server; with it this is a development run. */
const developmentPage = process.env.CVO_DEV_PAGE || undefined;

let browserVersion: string | undefined;

const ending = createEnding(leave);
const nets = createFailureNets({
  appVersion: () => appVersion,
  browserVersion: () => browserVersion,
  logFolder: resolveLogDir,
  dataFolder: getAppDataDir,
  supportAddress: process.env.CVO_SUPPORT_ADDRESS,
  showError: async (title, text) => {
    // Without a desktop nobody sees a dialog.
    console.error(`\n${title}\n\n${text}\n`);
    await showMessage(title, text);
  },
  quit: () => void ending.end(1),
});

if (!developmentPage) registerProcessHandlers(nets);
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => void ending.end());
// The program that started this one was killed: nobody could end it from the terminal any more.
process.on('disconnect', () => void ending.end());

// Loaded only now, so that a broken installation is reported like any other failure.
import('./shell')
  .then(({ startShell }) =>
    startShell({
      nets,
      ending,
      appVersion,
      developmentPage,
      reportBrowser: (version) => {
        browserVersion = version;
      },
    }),
  )
  .catch(async (error: unknown) => {
    // Closing the window while it loads makes the loading fail, a moment before it is known to be closed.
    await sleep(500);
    if (!ending.isEnding()) await nets.handleStartupFailure(error);
  });

/**
 * Node ends when the last read under way has ended, and a cloud or a drive may never answer one. So whoever has started
 * this program is told that it is done, and ends it.
 */
function leave(code: number): void {
  const exit = () => process.exit(code);
  if (process.connected) process.send?.(code, exit);
  else exit();
}

function readVersion(): string {
  const { version } = JSON.parse(readFileSync(programFile('package.json'), 'utf8')) as { version: string };
  return version;
}
