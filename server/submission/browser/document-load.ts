/*
 * While a navigation waits for its first byte, Chrome holds back every command to the page. So one that a portal never
 * answers is ended here. The page then shows the document before, of which nothing may be read.
 */
import type { CDPSession, Page, WaitForOptions } from 'puppeteer-core';
import { within } from '../../lib/waits';

/** Some portals think for so long, whatever the step's own time limit. */
const FIRST_ANSWER_MS = 30_000;

export class NoAnswerError extends Error {
  override name = 'NoAnswerError';
}

/** "slow": the document has come, and is still loading at the time limit. Fails when none has come. */
export async function loadDocument(
  page: Page,
  url: string,
  go: (wait: WaitForOptions) => Promise<unknown>,
  wait: WaitForOptions & { timeout: number },
): Promise<'loaded' | 'slow'> {
  const client = await clientOf(page);
  let onNewDocument = (_: { frame: { parentId?: string } }) => {};
  const arrived = new Promise<void>((resolve) => {
    onNewDocument = ({ frame }) => frame.parentId || resolve();
  });
  client.on('Page.frameNavigated', onNewDocument);
  try {
    await go(wait);
    return 'loaded';
  } catch (error) {
    if (!(error instanceof Error && error.name === 'TimeoutError')) throw error;
    const patience = Math.max(0, FIRST_ANSWER_MS - wait.timeout);
    if ((await within(patience, arrived)).outcome === 'done') return 'slow';
    // Refused when the page is just being left.
    await client.send('Page.stopLoading').catch(() => {});
    throw new NoAnswerError(`${hostOf(url)} took the request and did not answer`, { cause: error });
  } finally {
    client.off('Page.frameNavigated', onNewDocument);
  }
}

const clients = new WeakMap<Page, CDPSession>();

/** A session of our own, since the page's own events do not tell a new document from a new address in the old one. */
async function clientOf(page: Page): Promise<CDPSession> {
  const known = clients.get(page);
  if (known && !known.detached) return known;
  const client = await page.createCDPSession();
  clients.set(page, client);
  // Not awaited: a click may have begun a navigation that is never answered.
  client.send('Page.enable').catch(() => {});
  return client;
}

function hostOf(url: string): string {
  return URL.parse(url)?.host || url;
}
