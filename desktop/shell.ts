import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { SETTINGS_DEFAULTS, type SettingKey } from '../common/settings-defaults';
import { createServer } from '../server/app';
import { getAppDataDir } from '../server/lib/app-data-dir';
import { findChrome } from '../server/lib/chrome';
import { getLogger } from '../server/lib/logger/registry';
import { programFile } from '../server/lib/program-dir';
import { readSettingsSnapshot } from '../server/services/storage/settings-snapshot';
import { answerPage, bridgeScript, CLOSE_REQUESTED } from './bridge';
import { createBridgeHandlers } from './bridge-handlers';
import { CloseGuard } from './close-guard';
import type { Ending } from './ending';
import { ensureRemotePort, generateRandomPort, persistRemotePortToDisk } from './first-port';
import { findFreePort, storedPort } from './free-port';
import { addressOf, keyHash, type OwnServer } from './machine/own-server';
import { openExternal } from './menu-links';
import { claimInstance } from './single-instance';
import type { FailureNets } from './startup-failure';
import { openWindow, type WindowHost } from './window-host';
import { centred, loadWindowState, trackWindow } from './window-state';

export interface ShellOptions {
  nets: FailureNets;
  ending: Ending;
  appVersion: string;
  /** The page's development server. Otherwise the built page is shown. */
  developmentPage?: string;
  reportBrowser(version: string): void;
}

const DEVELOPMENT_PORT = 3001;
const DEFAULT_SIZE = { width: 1400, height: 900 };

/** From nothing to the loaded page. Whatever fails on the way is thrown, and ends the program. */
export async function startShell(options: ShellOptions): Promise<void> {
  const { nets, ending, developmentPage } = options;
  let window: WindowHost | undefined;

  const instance = await claimInstance(getAppDataDir(), async () => {
    if (ending.isEnding()) return undefined;
    await window?.bringToFront();
    return window ? 'shown' : 'starting';
  });
  if (!instance.isFirst) {
    console.log(
      instance.answer === 'shown'
        ? 'Corvalo is already running: its window is now in front.'
        : 'Corvalo is already starting: its window will appear in a moment.',
    );
    return ending.end();
  }
  if (!findChrome()) throw new Error(noBrowserText());

  const { settings, isUnreadable } = readSettingsSnapshot();
  if (!isUnreadable) {
    await ensureRemotePort(settings, {
      isInstalled: !developmentPage,
      generate: generateRandomPort,
      findFreePort,
      writeRemotePort: persistRemotePortToDisk,
    });
  }
  const read = (key: SettingKey) => settings[key] ?? SETTINGS_DEFAULTS[key];
  const server = await startServer(options, read);
  const address = developmentPage ?? addressOf(server);

  const handlers = createBridgeHandlers({
    server,
    appVersion: options.appVersion,
    language: read('language'),
    getWindow: () => window,
    decideClose: (decision) => guard.handleDecision(decision),
    restart: process.send && (() => void restart(ending, window)),
  });
  const { origin } = new URL(address);
  const stateFile = join(getAppDataDir(), 'window-state.json');
  window = await openWindow({
    profile: join(getAppDataDir(), 'window-profile'),
    origin,
    script: bridgeScript(origin, handlers),
    trustedKey: server.certificate && keyHash(server.certificate),
    // Where the displays are is known only once there is a window.
    state: loadWindowState(stateFile, DEFAULT_SIZE),
  });
  const opened = window;
  ending.closeAtEnd(() => opened.close());
  options.reportBrowser(opened.version());
  opened.on('closed', () => void ending.end());
  opened.on('processGone', nets.handleRenderProcessGone);
  opened.on('newWindow', (url) => openExternal(url));
  opened.on('message', (message) => {
    if ('openExternal' in message) openExternal(message.openExternal);
    else answerPage(message, handlers, (answer) => opened.send(answer));
  });

  const displays = await opened.displays();
  if (displays.length > 0) {
    await opened.place(centred(loadWindowState(stateFile, DEFAULT_SIZE, displays), displays));
  }
  trackWindow(opened, stateFile);
  // After the tracking, so that the place is saved before anybody holds the close.
  const guard = guardClosing(opened);

  opened.once('loaded', nets.markStartupComplete);
  await opened.load(address);
  console.log('Corvalo is open. To end it, close its window or press Ctrl+C here.');
}

async function startServer(
  { nets, ending, developmentPage }: ShellOptions,
  read: (key: SettingKey) => string,
): Promise<OwnServer> {
  const { port, warning } = await choosePort(developmentPage ? String(DEVELOPMENT_PORT) : read('remotePort'));
  const httpsEnabled = read('httpsEnabled') === '1';
  const running = await createServer({
    port,
    staticDir: developmentPage ? undefined : programFile('dist/page'),
    remoteAccess: read('remoteAccess') === '1',
    httpsEnabled,
  });
  ending.closeAtEnd(running.shutdown);
  nets.setLoggerAccessor(() => getLogger('shell', 'shell'));
  await running.listening;
  if (warning) {
    getLogger('shell', 'shell').warn(warning, { op: 'port' });
    console.warn(warning);
  }
  if (!httpsEnabled || developmentPage) return { port };
  return { port, certificate: await readFile(join(getAppDataDir(), 'certs', 'cert.pem'), 'utf8') };
}

async function choosePort(stored: string): Promise<{ port: number; warning?: string }> {
  const preferred = storedPort(stored);
  const port = await findFreePort(preferred);
  if (port === preferred || stored === '') return { port };
  const reason =
    preferred === undefined
      ? `The port in the settings, "${stored}", is no port number`
      : `Port ${preferred} is taken by another program`;
  return { port, warning: `${reason}: until the next start, Corvalo works on port ${port}.` };
}

function guardClosing(window: WindowHost): CloseGuard<NodeJS.Timeout> {
  let current: { preventDefault(): void } | undefined;
  const guard = new CloseGuard<NodeJS.Timeout>({
    preventDefault: () => current?.preventDefault(),
    sendCloseRequested: () => window.send(CLOSE_REQUESTED),
    closeWindow: () => void window.close(),
    setTimer: setTimeout,
    clearTimer: clearTimeout,
  });
  window.on('close', (event) => {
    current = event;
    guard.handleClose();
    current = undefined;
  });
  window.on('loaded', () => guard.handlePageReplaced());
  return guard;
}

/**
 * The program that started this one starts the next. The server is not shut down: what it leaves running (a
 * local model, say) is taken over.
 */
async function restart(ending: Ending, window: WindowHost | undefined): Promise<void> {
  if (ending.isEnding()) return;
  ending.takeOver();
  await new Promise((resolve) => process.send?.('restart', resolve));
  // The next one needs the window's profile.
  await window?.close();
  process.exit(0);
}

function noBrowserText(): string {
  const chosen = process.env.CVO_CHROME;
  return chosen
    ? `The browser that CVO_CHROME names does not exist: ${chosen}`
    : 'Corvalo shows its window with Chrome, Chromium or Edge, and found none of them. Install one, then start Corvalo again.';
}
