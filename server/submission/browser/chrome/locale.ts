import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { CDPSession, Page, Protocol } from 'puppeteer-core';
import { errorText } from '../../../lib/error-text';
import { logBrowser } from '../log';

const ACCEPT_LANGUAGE_EN = 'en-US,en;q=0.9';
/** Chrome appends the quality itself, and would send it twice. */
const ACCEPT_LANGUAGE_CDP = 'en-US,en';
const UA_SEED_FILENAME = 'ua-seed.html';

type Hints = Protocol.Emulation.UserAgentMetadata;

/**
 * Makes the portals answer in English, which their selectors and texts rely on. The command that asks them for it
 * also demands a user agent and client hints: it gets the browser's own, unchanged. Ends on about:blank.
 */
export async function applyLocalePatch(page: Page, profileFolder: string): Promise<void> {
  // What is set lasts as long as this connection, which therefore stays open.
  const devTools = await page.createCDPSession();
  await giveScriptsEnglish(devTools);
  try {
    const own = await readIdentity(page, profileFolder);
    if (own) {
      await devTools.send('Network.setUserAgentOverride', { ...own, acceptLanguage: ACCEPT_LANGUAGE_CDP });
      logBrowser(`Language pinned to ${ACCEPT_LANGUAGE_EN}`);
    } else {
      await page.setExtraHTTPHeaders({ 'Accept-Language': ACCEPT_LANGUAGE_EN });
      logBrowser(
        `WARN Client Hints unreadable — user-agent left untouched, Accept-Language ${ACCEPT_LANGUAGE_EN} sent as a header`,
      );
    }
  } finally {
    await page.goto('about:blank').catch(() => {});
  }
}

/** Else they write numbers and dates as the system does: "$5.347,40". The command is experimental, and may go. */
async function giveScriptsEnglish(devTools: CDPSession): Promise<void> {
  try {
    await devTools.send('Emulation.setLocaleOverride', { locale: 'en-US' });
  } catch (error) {
    logBrowser(`The page's scripts keep the system's language: ${errorText(error)}`);
  }
}

/** Client hints can be read only in a secure context. A file is one; about:blank is not. */
async function readIdentity(page: Page, profileFolder: string) {
  const seed = join(profileFolder, UA_SEED_FILENAME);
  try {
    await mkdir(profileFolder, { recursive: true });
    await writeFile(seed, '<!doctype html><title>Corvalo</title>');
    await page.goto(pathToFileURL(seed).href, { waitUntil: 'domcontentloaded' });
  } catch (error) {
    logBrowser(`Client-Hints seed failed: ${errorText(error)}`);
    return undefined;
  }
  try {
    return await page.evaluate(identityInPage);
  } catch (error) {
    logBrowser(`Client-Hints harvest failed: ${errorText(error)}`);
    return undefined;
  }
}

declare const navigator: {
  userAgent: string;
  userAgentData: { getHighEntropyValues(names: string[]): Promise<Hints & { uaFullVersion?: string }> };
};

async function identityInPage(): Promise<{ userAgent: string; userAgentMetadata: Hints }> {
  const { uaFullVersion, ...hints } = await navigator.userAgentData.getHighEntropyValues([
    'architecture',
    'bitness',
    'formFactors',
    'fullVersionList',
    'model',
    'platformVersion',
    'uaFullVersion',
    'wow64',
  ]);
  return { userAgent: navigator.userAgent, userAgentMetadata: { ...hints, fullVersion: uaFullVersion } };
}
