/* For the readers of verdicts and earnings. The page must stand on the portal, or its cookies stay behind. */
import type { Page } from 'puppeteer-core';
import { debugLog } from '../../lib/logger/debug-log';
import { addressForLog } from './login-page';
import { assertAnswered, type PortalAnswer, requestAllFromPage } from './portal-request';

/** The one way in which a reader says that the session is gone. It is known by its class, never by its text. */
export class LoginRequiredError extends Error {
  override name = 'LoginRequiredError';
  constructor(readonly agency: 'AS' | 'SS') {
    super(`Session expired for ${agency}. Login required.`);
  }
}

export type RawPageResponse = PortalAnswer;

/** A stop waits for what has been asked, and so does every other flow on the profile. */
const READ_TIMEOUT_MS = 60_000;

/** All at once, answered in order. Every status is an answer; one request without any fails the whole call. */
export async function fetchPagesRaw(page: Page, urls: readonly string[]): Promise<RawPageResponse[]> {
  const answers = await requestAllFromPage(
    page,
    urls.map((url) => ({ url, timeoutMs: READ_TIMEOUT_MS })),
  );
  for (const { url, status, redirected, finalUrl, text } of answers) {
    debugLog(
      'approval',
      `${url} status=${status} redirected=${redirected} final=${addressForLog(finalUrl)} len=${text.length}`,
    );
  }
  return answers.map(assertAnswered);
}
