import type { Page } from 'puppeteer-core';
import { assertAnswered, type PortalAnswer, requestFromPage } from '../../browser/portal-request';

/** From inside the signed-in page. Every status is an answer; a request that could not be made throws. */
export async function getFromPortal(page: Page, url: string): Promise<PortalAnswer> {
  return assertAnswered(await requestFromPage(page, { url }));
}

export async function sendToPortal(
  page: Page,
  method: 'POST' | 'PUT',
  url: string,
  body: unknown,
): Promise<PortalAnswer> {
  const headers = { 'Content-Type': 'application/json' };
  return assertAnswered(await requestFromPage(page, { url, method, headers, body: JSON.stringify(body) }));
}
