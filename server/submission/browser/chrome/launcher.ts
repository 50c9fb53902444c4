import { mkdir } from 'node:fs/promises';
import type { Browser, Page } from 'puppeteer-core';
import { errorText } from '../../../lib/error-text';
import { logBrowser } from '../log';
import { cleanupProfile, resolveProfileDir } from '../profiles';
import { buildLaunchArgs, DEFAULT_WINDOW, findChromeExecutable, type LaunchMode } from './command';
import { browserLaunchError, chromeNotFoundFailure, classifyLaunchFailureHere } from './launch-failure';
import { applyLocalePatch } from './locale';
import { closeBrowser, startChrome } from './process';

export interface BrowserSession {
  browser: Browser;
  page: Page;
}

interface LaunchOptions {
  mode: LaunchMode;
  /** The profile's name. */
  profileDir: string;
}

/** For one DevTools command: work inside a page takes minutes on a slow machine. */
const COMMAND_LIMIT_MS = 600_000;

/**
 * Starts Chrome on an agency's profile, with one blank page that asks for English. The caller holds the profile's
 * lock until it has closed the browser. Flows get all that from `withPortal`.
 */
export async function launchBrowser({ mode, profileDir }: LaunchOptions): Promise<BrowserSession> {
  const folder = resolveProfileDir(profileDir);
  await mkdir(folder, { recursive: true });
  await cleanupProfile(folder);

  const executablePath = findOrFail();
  logBrowser(`Using system Chrome: ${executablePath} (${mode}, profile ${folder})`);
  const browser = await startChrome({
    executablePath,
    profile: folder,
    headless: mode === 'headless',
    args: buildLaunchArgs(mode),
    defaultViewport: DEFAULT_WINDOW,
    protocolTimeout: COMMAND_LIMIT_MS,
  }).catch((error: unknown) => {
    const failure = classifyLaunchFailureHere(error);
    logBrowser(`${failure.code}: ${failure.detail}`);
    throw browserLaunchError(failure);
  });

  try {
    const page = (await browser.pages())[0] ?? (await browser.newPage());
    await page.setViewport(DEFAULT_WINDOW);
    await applyLocalePatch(page, folder);
    // Behind another tab Chrome would draw nothing, and clicks by the mouse would never end.
    await page.emulateFocusedPage(true).catch(() => {});
    return { browser, page };
  } catch (error) {
    await closeBrowser(browser);
    throw error;
  }
}

function findOrFail(): string {
  try {
    return findChromeExecutable();
  } catch (error) {
    const failure = chromeNotFoundFailure(errorText(error));
    logBrowser(`Chrome not found: ${failure.detail}`);
    throw browserLaunchError(failure);
  }
}
