import { existsSync, mkdirSync, mkdtempSync } from 'node:fs';
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, dirname, join, resolve } from 'node:path';
import puppeteer, { type Browser, type LaunchOptions } from 'puppeteer-core';
import { isRecord, parseRecord } from '../../common/json';
import { draftIn, withDraft } from './drafts';
import { isProgram } from './is-program';
import { execFileAsync } from './process-gateway';

/** The installed Chrome, Chromium or Edge, or nothing. The environment variable CVO_CHROME names another. */
export function findChrome(): string | undefined {
  const chosen = process.env.CVO_CHROME;
  if (chosen) return isProgram(chosen) ? chosen : undefined;
  return candidates().find(isProgram);
}

export interface ChromeOptions extends Omit<LaunchOptions, 'userDataDir' | 'browser'> {
  /** The profile's folder, kept from run to run. Without it the browser gets a fresh one, removed at its end. */
  profile?: string;
}

/** Chrome would load its address bar's suggestions as two hidden pages: a third of the work of each start. */
const LEAN_START = '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup,WebUIOmniboxFullPopup';

/** What Chrome does by itself in a profile that stays: the file, the group and the name of each setting. */
const UNWANTED = [
  // After a login with a leaked password a warning takes all clicks and keys from the page, also where nobody sees it.
  ['Default/Preferences', 'profile', 'password_manager_leak_detection'],
  // It fetches a language model of 4 GB.
  ['Local State', 'optimization_guide', 'on_device_foundational_model_user_settings'],
] as const;

const START_LIMIT_MS = 60_000;

/** Starts a browser on a profile of its own, never the user's. */
export async function launchChrome({ profile, args = [], ...options }: ChromeOptions = {}): Promise<Browser> {
  const executablePath = options.executablePath ?? findChrome();
  if (!executablePath) throw new Error('No Chrome, Chromium or Edge was found on this computer');
  const userDataDir = profile ?? mkdtempSync(join(tmpdir(), 'corvalo-chrome-'));
  mkdirSync(userDataDir, { recursive: true });
  if (profile) await leaveOut(profile);
  const removeTemporaryProfile = async () => {
    // Chrome's last helpers may still write for a moment after it has gone.
    if (!profile) await rm(userDataDir, { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
  };

  // Chrome's sandbox refuses to run as root; everybody else keeps it.
  const isRoot = process.getuid?.() === 0;
  try {
    const browser = await launchWithin(START_LIMIT_MS, {
      // Ending on a signal is the process's own affair: it has more to close than browsers.
      handleSIGINT: false,
      handleSIGTERM: false,
      handleSIGHUP: false,
      env: { ...screenEnvironment(), ...(await letterEnvironment()) },
      ...options,
      executablePath,
      userDataDir,
      args: [...(isRoot ? ['--no-sandbox'] : []), LEAN_START, ...args],
    });
    browser.process()?.once('exit', removeTemporaryProfile);
    // Puppeteer 24 stops listening to its pipes when it lets go of a browser. One that then ends with a message
    // unread resets them, and an error that nobody hears ends the whole program.
    for (const pipe of browser.process()?.stdio ?? []) pipe?.on('error', () => {});
    return browser;
  } catch (error) {
    await removeTemporaryProfile();
    throw error;
  }
}

/** Never fails. The files hold much else, on Windows the key of the cookies: what cannot be read stays as it is. */
async function leaveOut(profile: string): Promise<void> {
  // In one that Chrome has used, a file is only missing while it is replaced.
  const missing = existsSync(join(profile, 'Last Version')) ? undefined : '{}';
  for (const [name, group, setting] of UNWANTED) {
    const file = join(profile, name);
    const text = await readFile(file, 'utf8').catch((error) =>
      error.code === 'ENOENT' ? missing : undefined,
    );
    const settings = parseRecord(text);
    const known = settings?.[group] ?? {};
    if (!settings || !isRecord(known) || known[setting] === false) continue;
    const draft = draftIn(dirname(file));
    await withDraft(draft, async () => {
      await mkdir(dirname(file), { recursive: true, mode: 0o700 });
      const changed = { ...settings, [group]: { ...known, [setting]: false } };
      await writeFile(draft, JSON.stringify(changed), { mode: 0o600, flush: true });
      await rename(draft, file);
    }).catch(() => {});
  }
}

/**
 * On a busy computer Chrome hangs at one start of some hundred. The driver would wait for it as long as for any command,
 * which may be minutes. On Windows the first start after an update ends at once: Chrome finishes the update, and starts
 * itself anew, out of the driver's reach. The next start mostly succeeds.
 */
async function launchWithin(limitMs: number, options: LaunchOptions, tries = 2): Promise<Browser> {
  const hung = new AbortController();
  const timer = setTimeout(() => hung.abort(), limitMs);
  try {
    return await puppeteer.launch({ ...options, signal: hung.signal });
  } catch (error) {
    if (tries === 1) throw error;
    return launchWithin(limitMs, options, tries - 1);
  } finally {
    clearTimeout(timer);
  }
}

/**
 * A terminal outlives the Wayland desktop that it was opened on, and still names it. The browser would believe that: it
 * would open no window on the screen that is there, and without one end in another way than for want of a screen.
 */
function screenEnvironment(): NodeJS.ProcessEnv {
  const { XDG_RUNTIME_DIR = '', WAYLAND_DISPLAY } = process.env;
  const socket = resolve(XDG_RUNTIME_DIR, WAYLAND_DISPLAY || 'wayland-0');
  return existsSync(socket) ? process.env : { ...process.env, XDG_SESSION_TYPE: 'x11' };
}

/**
 * Where the terminal's locale knows no "ü", Chrome hands a page no file with one in its path, and tells no error. A
 * locale that works stays as it is, for some systems have no C.UTF-8.
 */
async function letterEnvironment(): Promise<NodeJS.ProcessEnv> {
  if (process.platform !== 'linux') return {};
  const known = await execFileAsync('locale', ['charmap']).catch(() => undefined);
  // It complains of LC_ALL when one part, such as that of dates, is not installed. Chrome then uses none of them.
  const works = known?.stdout.trim() === 'UTF-8' && !known.stderr.includes('LC_ALL');
  return works ? {} : { LC_ALL: 'C.UTF-8' };
}

function candidates(): string[] {
  const { env } = process;
  if (process.platform === 'win32') {
    const programs = ['Google\\Chrome\\Application\\chrome.exe', 'Chromium\\Application\\chrome.exe'];
    const roots = [env.PROGRAMFILES, env['PROGRAMFILES(X86)'], env.LOCALAPPDATA].filter(
      (root) => root !== undefined,
    );
    return [...programs, 'Microsoft\\Edge\\Application\\msedge.exe'].flatMap((program) =>
      roots.map((root) => join(root, program)),
    );
  }
  if (process.platform === 'darwin') {
    const folders = ['/Applications', join(env.HOME ?? '', 'Applications')];
    return ['Google Chrome', 'Chromium', 'Microsoft Edge'].flatMap((name) =>
      folders.map((folder) => join(folder, `${name}.app/Contents/MacOS/${name}`)),
    );
  }
  const names = ['google-chrome', 'google-chrome-stable', 'chromium', 'chromium-browser', 'microsoft-edge'];
  const folders = (env.PATH ?? '').split(delimiter).filter((folder) => folder !== '');
  return names.flatMap((name) => folders.map((folder) => join(folder, name)));
}
