import { join } from 'node:path';
import { storedPort } from '../common/remote-access';
import { SETTINGS_DEFAULTS, type SettingKey } from '../common/settings-defaults';
import { type FrontDoorOptions, openFrontDoor } from '../server/front-door';
import { getAppDataDir } from '../server/lib/app-data-dir';
import { findChrome } from '../server/lib/chrome';
import { getLogger } from '../server/lib/logger/registry';
import { programFile } from '../server/lib/program-dir';
import { readSettingsSnapshot } from '../server/services/storage/settings-snapshot';
import { claimDataFolder, describeFirst } from '../server/services/storage/single-instance';
import type { Ending } from './ending';
import { addressOf, keyHash, type OwnServer } from './machine/own-server';
import { answerPage, bridgeScript, CLOSE_REQUESTED } from './page/bridge';
import { createBridgeHandlers } from './page/bridge-handlers';
import { openExternal, openTabElsewhere } from './page/menu-links';
import { ensureRemotePort, generateRandomPort, persistRemotePortToDisk } from './start/first-port';
import { findFreePort } from './start/free-port';
import type { FailureNets } from './start/startup-failure';
import { describeWindowless } from './start/windowless';
import { CloseGuard } from './window/close-guard';
import { NoWindowError, openWindow, type WindowHost } from './window/window-host';
import { centred, loadWindowState, trackWindow } from './window/window-state';

interface ShellOptions {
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
  let guard: CloseGuard<NodeJS.Timeout> | undefined;
  /** Where the user opens the page in a browser of their own, for want of a window. */
  let openAddress: `http${string}` | undefined;

  const instance = await claimDataFolder(async () => {
    if (ending.isEnding()) return undefined;
    if (openAddress) return openAddress;
    await window?.bringToFront();
    return window ? 'shown' : 'starting';
  });
  // The page's development server has one behind it, and only wants a window.
  const isBeside = Boolean(developmentPage) && !instance.isFirst && instance.answer.startsWith('http');
  if (!instance.isFirst && !isBeside) {
    console.log(describeFirst(instance.answer));
    return ending.end();
  }
  const { CVO_CHROME } = process.env;
  if (CVO_CHROME && !findChrome()) {
    throw new Error(`CVO_CHROME names no program that can be started: ${CVO_CHROME}`);
  }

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
  const remoteAccess = read('remoteAccess') === '1';
  const { port, warning } = isBeside
    ? { port: DEVELOPMENT_PORT }
    : await choosePort(developmentPage ? String(DEVELOPMENT_PORT) : read('remotePort'), remoteAccess);
  const serverOptions: FrontDoorOptions = {
    port,
    staticDir: developmentPage ? undefined : programFile('dist/page'),
    remoteAccess,
    httpsEnabled: read('httpsEnabled') === '1',
  };
  const door = isBeside ? undefined : await openFrontDoor(serverOptions);
  const server: OwnServer = door ?? { port };
  const address = developmentPage ?? addressOf(server);

  const handlers = createBridgeHandlers({
    server,
    appVersion: options.appVersion,
    language: read('language'),
    getWindow: () => window,
    decideClose: (decision) => guard?.handleDecision(decision),
    restart: process.send && (() => void restart(ending, window)),
  });
  const { origin } = new URL(address);
  const stateFile = join(getAppDataDir(), 'window-state.json');
  const opening = openWindow({
    profile: join(getAppDataDir(), 'window-profile'),
    origin,
    script: bridgeScript(origin, handlers),
    trustedKey: server.certificate && keyHash(server.certificate),
    // Where the displays are is known only once there is a window.
    state: loadWindowState(stateFile, DEFAULT_SIZE),
  });
  // The browser takes a while to start, and the server uses it.
  const serving = import('../server/app').then(
    ({ createServer }) => door && createServer(serverOptions, door),
  );
  ending.closeAtEnd(async () => (await serving.catch(() => undefined))?.shutdown());
  ending.closeAtEnd(async () => (await opening.catch(() => undefined))?.close());

  const show = async (opened: WindowHost) => {
    window = opened;
    options.reportBrowser(opened.version());
    opened.on('closed', () => void ending.end());
    opened.on('processGone', nets.handleRenderProcessGone);
    opened.on('newWindow', (url) => openTabElsewhere(url));
    opened.on('message', (message) => {
      if ('openExternal' in message) openExternal(message.openExternal);
      else answerPage(message, handlers, (answer) => opened.send(answer));
    });
    const arrange = async () => {
      await placeWindow(opened, stateFile);
      trackWindow(opened, stateFile);
      // After the tracking, so that the place is saved before anybody holds the close.
      guard = guardClosing(opened);
    };
    await Promise.all([opened.load(address), arrange()]);
  };
  const serve = async () => {
    await serving;
    nets.setLoggerAccessor(() => getLogger('shell', 'shell'));
    if (!warning) return;
    getLogger('shell', 'shell').warn(warning, { op: 'port' });
    console.warn(warning);
  };
  const goWithoutWindow = (error: unknown) => {
    if (!(error instanceof NoWindowError) || developmentPage) throw error;
    openAddress = addressOf(server);
  };
  await Promise.all([serve(), opening.then(show, goWithoutWindow)]);
  nets.markStartupComplete();
  console.log(
    openAddress
      ? describeWindowless(server)
      : 'Corvalo is open. To end it, close its window or press Ctrl+C here. Until then leave this terminal open.',
  );
}

async function placeWindow(window: WindowHost, stateFile: string): Promise<void> {
  const displays = await window.displays();
  if (displays.length === 0) return;
  await window.place(centred(loadWindowState(stateFile, DEFAULT_SIZE, displays), displays));
}

async function choosePort(
  stored: string,
  remoteAccess: boolean,
): Promise<{ port: number; warning?: string }> {
  const preferred = storedPort(stored);
  const port = await findFreePort(preferred, remoteAccess ? '0.0.0.0' : '127.0.0.1');
  if (port === preferred || stored === '') return { port };
  const reason =
    preferred === undefined
      ? `The port in the settings, "${stored}", cannot be used`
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
