import { EventEmitter, once } from 'node:events';
import { existsSync, mkdirSync, readlinkSync, unlinkSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import type { Browser, CDPSession, Dialog, Page, Target } from 'puppeteer-core';
import { findChrome, launchChrome } from '../../server/lib/chrome';
import { openPageChannel, type PageChannel } from '../page/page-channel';
import type { PageMessage, ShellMessage } from '../page/page-script';
import type { LoadedWindowState, Rect, WindowState } from './window-state';

/**
 * The one window, whatever shows it. Everything else in this folder knows only this interface; today a window
 * of the installed browser stands behind it.
 */
export interface WindowHost extends EventEmitter<WindowEvents> {
  /** Shows the local page. Settles when it has loaded. */
  load(address: string): Promise<void>;
  send(message: ShellMessage): void;
  state(): WindowState;
  place(state: LoadedWindowState): Promise<void>;
  displays(): Promise<Rect[]>;
  bringToFront(): Promise<void>;
  /** As when the user closes the window: whoever holds the close is asked. */
  requestClose(): void;
  /** Closes without asking anybody. Settles when the window and its programs are gone. */
  close(): Promise<void>;
  isDestroyed(): boolean;
  version(): string;
}

export interface WindowEvents {
  /** Moved, resized, maximised or back. */
  stateChange: [];
  close: [{ preventDefault(): void }];
  closed: [];
  /** The page has loaded, for the first time or again. */
  loaded: [];
  message: [PageMessage];
  /** The page wants a window for this address. */
  newWindow: [string];
  processGone: [{ reason: string; exitCode: number }];
}

interface WindowOptions {
  /** A folder for the browser's own files, apart from the user's profile. */
  profile: string;
  /** The local page's origin: only it reaches the shell. */
  origin: string;
  /** Runs in the page before any other script. */
  script: string;
  /** The hash of the one key whose certificate counts although nobody has signed it. */
  trustedKey?: string;
  state: LoadedWindowState;
}

/** How often to ask where the window is. The browser reports neither moving nor maximising. */
const STATE_INTERVAL_MS = 1000;
const LOAD_TIMEOUT_MS = 60_000;
const CLOSE_PATIENCE_MS = 3000;
/** From the report that the page goes elsewhere to the browser's question whether it may. */
const LEAVING_MS = 1000;

/** This computer cannot show a window. Its user can still open the page in a browser, here or elsewhere. */
export class NoWindowError extends Error {
  constructor() {
    super(`Corvalo's window needs a screen, and Chrome, Chromium or Edge.`);
  }
}

export async function openWindow(options: WindowOptions): Promise<WindowHost> {
  const browser = await startBrowser(options);
  const [page] = await browser.pages();
  if (!page) throw new Error('The browser opened no window');
  const session = await page.createCDPSession();
  const window = new ChromeWindow(browser, page, session, options.state);
  await window.connect(options);
  return window;
}

async function startBrowser(options: WindowOptions): Promise<Browser> {
  if (!findChrome()) throw new NoWindowError();
  const { state, trustedKey, origin, profile } = options;
  prepareProfile(profile);
  const args = [
    // Of the same origin as the page, so that the browser goes from one to the other without a white moment.
    `--app=${origin}/opening.html`,
    `--window-size=${state.width},${state.height}`,
    ...(state.x === undefined ? [] : [`--window-position=${state.x},${state.y}`]),
    '--class=Corvalo',
    '--hide-crash-restore-bubble',
    // From an administrator's terminal Chrome would hand its work to another process and end.
    '--do-not-de-elevate',
    // With it the browser compiles the page's script anew at each start, although it has kept the compiled form.
    '--disable-features=BackgroundResourceFetch',
    ...(trustedKey ? [`--ignore-certificate-errors-spki-list=${trustedKey}`] : []),
    // Without it a bar over the page warns of the switch above.
    '--test-type',
  ];
  // It would put a warning over the page.
  const ignoreDefaultArgs = ['--enable-automation'];
  const window = { headless: false, pipe: true, defaultViewport: null, ignoreDefaultArgs, args };
  // The driver would keep a record of every request, for as long as the window is open.
  return launchChrome({ profile, networkEnabled: false, ...window }).catch((error: Error) => {
    if (error.message.startsWith('Missing X server')) throw new NoWindowError();
    const text = `The browser could not open the window. See whether it starts by itself.\n\n${error.message}`;
    throw new Error(text, { cause: error });
  });
}

/** The window is no browser to its user: it offers neither to keep passwords nor to fill in forms. */
function prepareProfile(profile: string): void {
  removeForeignLock(join(profile, 'SingletonLock'));
  const file = join(profile, 'Default', 'Preferences');
  if (existsSync(file)) return;
  mkdirSync(join(profile, 'Default'), { recursive: true });
  const preferences = {
    credentials_enable_service: false,
    profile: { password_manager_enabled: false },
    autofill: { profile_enabled: false, credit_card_enabled: false },
  };
  writeFileSync(file, JSON.stringify(preferences));
}

/**
 * The browser leaves a profile alone that it finds locked by another computer. But nobody else works in the data
 * folder: a killed browser left the lock, and this computer has got another name since.
 */
function removeForeignLock(lock: string): void {
  try {
    // A link to nowhere, which only says "name-12345". The name may hold hyphens itself.
    const isOurs = readlinkSync(lock).replace(/-\d+$/, '') === hostname();
    if (!isOurs) unlinkSync(lock);
  } catch {
    // There is none, as always on Windows.
  }
}

class ChromeWindow extends EventEmitter<WindowEvents> implements WindowHost {
  private channel: PageChannel | undefined;
  private current: WindowState;
  private readonly reportedTabs = new WeakSet<Target>();
  private isGone = false;
  private leavingSince = 0;
  private browserVersion = '';

  constructor(
    private readonly browser: Browser,
    private readonly page: Page,
    private readonly session: CDPSession,
    state: LoadedWindowState,
  ) {
    super();
    this.current = { x: 0, y: 0, ...state };
  }

  async connect({ origin, script }: WindowOptions): Promise<void> {
    const { browser, page, session } = this;
    // A browser that is starting takes a while for each answer, so it gets its questions together.
    const [version, { frameTree }] = await Promise.all([
      browser.version(),
      session.send('Page.getFrameTree'),
      session.send('Page.enable'),
    ]);
    this.browserVersion = version;
    const mainFrame = frameTree.frame.id;
    this.channel = await openPageChannel({
      session,
      mainFrame,
      origin,
      script,
      onMessage: (message) => this.emit('message', message),
    });
    this.watchLoading(mainFrame);
    page.on('dialog', (dialog) => {
      if (dialog.type() === 'beforeunload') this.answerUnload(dialog).catch(() => {});
    });
    page.once('close', () => this.markClosed());
    browser.once('disconnected', () => this.markClosed());
    browser.on('targetcreated', (target) => this.refuseWindow(target));
    browser.on('targetchanged', (target) => this.refuseWindow(target));
    const permission = { name: 'clipboard-read' };
    const allowed = session.send('Browser.setPermission', { origin, permission, setting: 'granted' });
    this.watchProcesses();
    await Promise.all([this.readState(), allowed.catch(() => {})]);
    const timer = setInterval(() => this.readState().catch(() => {}), STATE_INTERVAL_MS);
    this.once('closed', () => clearInterval(timer));
  }

  async load(address: string): Promise<void> {
    await this.page.goto(address, { timeout: LOAD_TIMEOUT_MS });
    const ask = () => this.page.evaluate(`performance.getEntriesByType('navigation')[0]?.responseStatus`);
    // On a busy computer the opening page may still get the question, and go with it.
    const status = await ask().catch(ask);
    if (Number(status) >= 400) throw new Error(`The page ${address} answered ${status}`);
    // Going back would lead to the opening page, which stays empty for ever.
    await this.session.send('Page.resetNavigationHistory').catch(() => {});
  }

  send(message: ShellMessage): void {
    if (!this.isGone) this.channel?.send(message);
  }

  state(): WindowState {
    return this.current;
  }

  async place(state: LoadedWindowState): Promise<void> {
    const { width, height, x, y, isMaximized } = state;
    const bounds = { width, height, ...(x !== undefined && { left: x, top: y }) };
    await this.setBounds(bounds);
    if (isMaximized) await this.setBounds({ windowState: 'maximized' });
    await this.readState();
  }

  async displays(): Promise<Rect[]> {
    const screens = await this.browser.screens().catch(() => []);
    return screens.map(({ availLeft, availTop, availWidth, availHeight }) => ({
      x: availLeft,
      y: availTop,
      width: availWidth,
      height: availHeight,
    }));
  }

  async bringToFront(): Promise<void> {
    const { bounds } = await this.session.send('Browser.getWindowForTarget');
    if (bounds.windowState === 'minimized') await this.setBounds({ windowState: 'normal' });
    await this.page.bringToFront();
  }

  requestClose(): void {
    if (this.isGone) return;
    let isPrevented = false;
    this.emit('close', { preventDefault: () => (isPrevented = true) });
    if (!isPrevented) this.close();
  }

  async close(): Promise<void> {
    const program = this.browser.process();
    const isRunning = program && program.exitCode === null && program.signalCode === null;
    const exit = isRunning ? once(program, 'exit') : undefined;
    const patience = setTimeout(() => program?.kill('SIGKILL'), CLOSE_PATIENCE_MS);
    this.browser.close().catch(() => {});
    await exit;
    clearTimeout(patience);
    this.markClosed();
  }

  isDestroyed(): boolean {
    return this.isGone;
  }

  version(): string {
    return this.browserVersion;
  }

  private markClosed(): void {
    if (this.isGone) return;
    this.isGone = true;
    this.emit('closed');
  }

  private async setBounds(bounds: object): Promise<void> {
    const { windowId } = await this.session.send('Browser.getWindowForTarget');
    await this.session.send('Browser.setWindowBounds', { windowId, bounds });
  }

  private async readState(): Promise<void> {
    const { bounds } = await this.session.send('Browser.getWindowForTarget');
    const { left = 0, top = 0, width = 0, height = 0, windowState } = bounds;
    const isMaximized = windowState === 'maximized';
    // Otherwise these are the bounds of the screen, and the window returns to those known from before.
    const normal = windowState === 'normal' ? { x: left, y: top, width, height } : this.current;
    const before = this.current;
    this.current = { ...normal, isMaximized };
    if (JSON.stringify(before) !== JSON.stringify(this.current)) this.emit('stateChange');
  }

  /** The page also asks before it reloads; only the browser's reports tell that from closing. */
  private watchLoading(mainFrame: string): void {
    const { session } = this;
    const leave = ({ frameId }: { frameId: string }) => {
      if (frameId === mainFrame) this.leavingSince = Date.now();
    };
    session.on('Page.frameStartedLoading', leave);
    session.on('Page.frameRequestedNavigation', leave);
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === mainFrame) this.leavingSince = 0;
    });
    session.on('Page.loadEventFired', () => {
      // The browser asks a page before closing only after somebody has used it. Work may run without that.
      session.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {});
      this.emit('loaded');
    });
  }

  /** Nobody sees the browser's own question: the page asks in its own words. */
  private async answerUnload(dialog: Dialog): Promise<void> {
    if (Date.now() - this.leavingSince < LEAVING_MS) return dialog.accept();
    await dialog.dismiss();
    await this.readState();
    this.requestClose();
  }

  private refuseWindow(target: Target): void {
    const url = target.url();
    if (target.type() !== 'page' || target === this.page.target()) return;
    const isOutside = /^(https?|mailto):/.test(url);
    if (!isOutside && !url.startsWith('chrome://newtab')) return;
    // Each redirect is a change, too.
    if (isOutside && !this.reportedTabs.has(target)) {
      this.reportedTabs.add(target);
      this.emit('newWindow', url);
    }
    target
      .page()
      .then((page) => page?.close())
      .catch(() => {});
  }

  /** On the driver's own connection, which already hears of every target. */
  private watchProcesses(): void {
    this.session.connection()?.on('Target.targetCrashed', ({ status, errorCode }) => {
      const reason = status === 'abnormal' ? 'abnormal-exit' : status;
      this.emit('processGone', { reason, exitCode: errorCode });
    });
  }
}
