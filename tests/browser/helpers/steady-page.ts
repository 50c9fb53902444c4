import type { Locator, Page } from 'puppeteer-core';

/** A busy machine is slow, not wrong: the limit is for what hangs. */
const PATIENCE_MS = 120_000;

/** Gives the page's locators what they lack on a busy machine. */
export function steady(page: Page): Page {
  page.setDefaultTimeout(PATIENCE_MS);
  const locate: (selector: string) => Locator<Element> = page.locator.bind(page);
  const waitForSelector: Page['waitForSelector'] = page.waitForSelector.bind(page);
  // At every frame: by default the driver does not notice a text that changes in its place.
  page.waitForSelector = (selector, options) =>
    waitForSelector(selector, { polling: 'raf', ...options } as typeof options);
  page.locator = ((selector: string) => {
    const found = locate(selector);
    const free = found.map(onceFree);
    return Object.assign(found, { click: free.click.bind(free), fill: free.fill.bind(free) });
  }) as Page['locator'];
  return page;
}

interface Target {
  ownerDocument: { elementFromPoint(x: number, y: number): unknown };
  contains(other: unknown): boolean;
  getClientRects(): { x: number; y: number; width: number; height: number }[];
  scrollIntoViewIfNeeded(): void;
}

/**
 * Runs in the page. A dialog that waits for the server, a menu or a notice would take the click that is meant for
 * what lies under it. After an error the locator looks again.
 */
function onceFree(element: Element): Element {
  const target = element as unknown as Target;
  target.scrollIntoViewIfNeeded();
  const [box] = target.getClientRects();
  const { x = 0, y = 0, width = 0, height = 0 } = box ?? {};
  const top = target.ownerDocument.elementFromPoint(x + width / 2, y + height / 2);
  if (!target.contains(top)) throw new Error('Something lies over it');
  return element;
}
