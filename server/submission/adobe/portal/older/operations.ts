/* Behind the routes that predate the runs. Each opens a browser of its own; the route holds the profile's lock. */
import type { Page } from 'puppeteer-core';
import { sleep } from '../../../../lib/waits';
import { safeGoto } from '../../../browser/navigation';
import type { DomElement, DomParent } from '../../../browser/page-dom';
import { jsClickHandle } from '../../../browser/page-steps';
import { openSession, withSession } from '../../../browser/session';
import { log, SEL } from '../page/uploads-page';
import { originalNamesIn } from '../page-context';
import { type AdobeLoginResult, ensureAdobeLoggedIn } from '../session/login';
import { adobeCloseBrowser } from '../session/portal-browser';
import { isAtSignIn } from '../session/session-check';
import { PORTAL_URLS } from '../urls';

declare const document: DomParent;

interface TileRecord {
  index: number;
  originalName: string;
  selected: boolean;
}

export async function adobeLogin(): Promise<AdobeLoginResult> {
  const login = await withSession({ agency: 'adobe', flow: 'legacy-login', mode: 'visible' }, (session) =>
    ensureAdobeLoggedIn(session),
  );
  log(login.ok ? 'Login successful — session saved to profile' : `Login failed: ${login.error}`);
  return login;
}

/** The first page of the uploads. None when the saved session is signed out: this never signs in. */
export async function adobeListImages(headless = true): Promise<TileRecord[]> {
  const mode = headless ? 'headless' : 'visible';
  const session = await openSession({ agency: 'adobe', flow: 'list-images', mode });
  try {
    log(`Navigating to ${PORTAL_URLS.uploads}`);
    await safeGoto(session.page, PORTAL_URLS.uploads);
    await sleep(3000);
    if (isAtSignIn(session.page)) {
      log('Not logged in. Run login first.');
      return [];
    }
    log('Scanning content tiles...');
    const tiles = await scanTiles(session.page);
    log(`Found ${tiles.length} images`);
    return tiles;
  } finally {
    await adobeCloseBrowser(session);
  }
}

async function scanTiles(page: Page): Promise<TileRecord[]> {
  const records: TileRecord[] = [];
  for (const [index, tile] of (await page.$$(SEL.contentTile)).entries()) {
    await jsClickHandle(page, tile);
    await sleep(500);
    const [originalName = ''] = await extractOriginalNames(page);
    const state = await tile.evaluate((one) => (one as unknown as DomElement).getAttribute('aria-selected'));
    records.push({ index, originalName, selected: state === 'true' });
    await jsClickHandle(page, tile);
    await sleep(200);
  }
  return records;
}

/** Of the selection, as the sidebar shows them. */
async function extractOriginalNames(page: Page): Promise<string[]> {
  const { lines, footer } = await page.evaluate(() => ({
    lines: [...document.querySelectorAll('div.text-sregular')].map((line) => line.textContent),
    footer: document.querySelector('div[data-t="asset-sidebar-footer"]')?.textContent ?? '',
  }));
  const ofLine = lines.map((line) => originalNamesIn(line)).find(Boolean);
  return ofLine ?? originalNamesIn(footer, { hasTrailingText: true }) ?? [];
}
