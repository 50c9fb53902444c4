import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, Page } from 'puppeteer-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, vi } from 'vitest';
import { createServer, type RunningServer } from '../../../server/app';
import { launchChrome } from '../../../server/lib/chrome';
import { hiddenChrome } from '../../stand-ins/chrome';
import { steady } from './steady-page';

let running: RunningServer;
let browser: Browser | undefined;
/** Where the page is. */
export let address: string;
/** A browser window of its own for each test, with nothing stored from the last one. */
export let page: Page;
/** An empty folder for each test. */
export let library: string;

/** Runs the real server and the built page for the tests of a file. What goes wrong in the page fails the test. */
export function runPage(): void {
  beforeAll(async () => {
    running = await createServer({ port: 0, staticDir: 'dist/page' });
    address = `https://localhost:${running.port}/`;
  });

  afterAll(async () => {
    await browser?.close();
    await running?.shutdown();
  });

  let failures: string[];
  beforeEach(async () => {
    failures = [];
    library = mkdtempSync(join(tmpdir(), 'corvalo-page-'));
    browser ??= await launchChrome({ executablePath: hiddenChrome, acceptInsecureCerts: true });
    const context = await browser.createBrowserContext();
    page = steady(await context.newPage());
    await page.setViewport({ width: 1400, height: 900 });
    page.on('pageerror', (error) => failures.push(String(error)));
  });

  afterEach(async ({ task }) => {
    if (task.result?.state === 'fail') {
      // One that hangs would hold up each further test until its limit.
      browser?.process()?.kill('SIGKILL');
      browser = undefined;
    } else await page.browserContext().close();
    await rm(library, { recursive: true, force: true, maxRetries: 5 });
    expect(failures).toEqual([]);
  });
}

/** Asks a route of the server, as the page itself would. */
export async function askServer(method: string, path: string, body: object): Promise<void> {
  const send = async (method: string, path: string, body: object) => {
    const headers = { 'Content-Type': 'application/json' };
    return (await fetch(path, { method, headers, body: JSON.stringify(body) })).ok;
  };
  expect(await page.evaluate(send, method, path, body)).toBe(true);
}

/** The element of a role and an accessible name, once it is there. */
export function element(role: string, name: string) {
  return page.locator(`::-p-aria([name="${name}"][role="${role}"])`);
}

export const press = (name: string) => element('button', name).click();

export async function openSettings(): Promise<void> {
  await page.locator('img[alt="CVO"]').click();
  await element('menuitem', 'Settings').click();
}

/** Waits until the page shows what it should. */
export function shows<Value>(read: () => Promise<Value>, expected: Value): Promise<void> {
  return vi.waitFor(async () => expect(await read()).toEqual(expected), { interval: 50 });
}
