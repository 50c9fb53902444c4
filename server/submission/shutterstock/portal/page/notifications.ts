/* What the portal says to a submit. A toast closes by itself, so the page notes each at once. */
import type { HTTPResponse, Page } from 'puppeteer-core';
import type { DomDocument, DomElement } from '../../../browser/page-dom';
import { type MediaType, mediaTypeOf } from '../media';
import { NOTIFICATION_SELECTOR } from '../selectors';

const SUBMIT_REQUEST = '/api/next/media/submit';

interface PortalNotification {
  severity: string;
  text: string;
  ts: number;
}

interface LimitObservation {
  hit: boolean;
  /** The one that the limit notice names, else the batch's own. */
  mediaType: MediaType;
  notifications: PortalNotification[];
}

const observed = new WeakSet<Page>();

/** Covers the documents that the page loads from now on. A second call for the same page does nothing. */
export async function installNotificationObserver(page: Page): Promise<void> {
  if (observed.has(page)) return;
  await page.evaluateOnNewDocument(installBufferInPage, NOTIFICATION_SELECTOR);
  observed.add(page);
}

/** Before any navigation: the buffer goes with its document. */
export function drainNotifications(page: Page): Promise<PortalNotification[]> {
  return page.evaluate(() => {
    const buffer = window.__cvoPortalNotifications;
    return Array.isArray(buffer) ? buffer.splice(0) : [];
  });
}

export async function readLimitObservation(page: Page, isVideo: boolean): Promise<LimitObservation> {
  const notifications = await drainNotifications(page);
  const notices = notifications.filter(({ text }) => isSubmissionLimitText(text));
  const named = notices.map(({ text }) => parseLimitMediaType(text)).findLast((type) => type !== null);
  return { hit: notices.length > 0, mediaType: named ?? mediaTypeOf(isVideo), notifications };
}

/**
 * The page does not always tell of the limit, but the answer to its own request does. The function that this gives ends
 * the watch, and tells whether one has.
 */
export function watchForLimit(page: Page): () => boolean {
  let isReached = false;
  const read = async (response: HTTPResponse) => {
    // The page may also ask beforehand what a submit would bring.
    const isSubmit = response.url().includes(SUBMIT_REQUEST);
    if (!isSubmit || response.request().postData()?.includes('"preview":"true"')) return;
    const text = await response.text().catch(() => '');
    isReached ||= text.includes('MAX_SUBMISSION_COUNT_EXCEEDED');
  };
  page.on('response', read);
  return () => {
    page.off('response', read);
    return isReached;
  };
}

function normalizeNotificationText(text: string): string {
  // `\s` takes in the no-break spaces.
  return text
    .replace(/[\u2018\u2019\u02bc]/g, "'")
    .replace(/\s+/g, ' ')
    .trim();
}

export function isSubmissionLimitText(text: string): boolean {
  return /submission limit/i.test(normalizeNotificationText(text));
}

export function parseSubmittedCount(text: string): number | null {
  const digits = /submitted successfully/i.test(normalizeNotificationText(text)) && /\d+/.exec(text);
  return digits ? Number(digits[0]) : null;
}

export function parseLimitMediaType(text: string): MediaType | null {
  if (!isSubmissionLimitText(text)) return null;
  if (/\b(videos?|footage|clips?)\b/i.test(text)) return 'video';
  return /\b(image|photo|picture|illustration)s?\b/i.test(text) ? 'photo' : null;
}

declare const window: {
  __cvoNotificationObserverInstalled?: boolean;
  __cvoPortalNotifications?: PortalNotification[];
};
declare const document: DomDocument;
declare const MutationObserver: new (
  listener: (changes: { addedNodes: Iterable<DomElement> }[]) => void,
) => { observe(target: unknown, options: object): void };

function installBufferInPage(selector: string): void {
  if (window.__cvoNotificationObserverInstalled) return;
  window.__cvoNotificationObserverInstalled = true;
  const buffer: PortalNotification[] = [];
  window.__cvoPortalNotifications = buffer;

  const capture = (toast: DomElement) => {
    const severity = toast.getAttribute('data-testid')?.replace(/^notification-?/, '') || 'unknown';
    const text = (toast.textContent ?? '').replace(/\s+/g, ' ').trim();
    // The portal renders one toast several times while it slides in and out.
    if (!text || buffer.some((held) => held.severity === severity && held.text === text)) return;
    buffer.push({ severity, text, ts: Date.now() });
  };

  for (const toast of document.querySelectorAll(selector)) capture(toast);
  // The document, since a new one has no body yet.
  new MutationObserver((changes) => {
    for (const added of changes.flatMap((change) => [...change.addedNodes])) {
      if (added.nodeType !== 1) continue;
      if (added.matches(selector)) capture(added);
      for (const toast of added.querySelectorAll(selector)) capture(toast);
    }
  }).observe(document, { childList: true, subtree: true });
}
