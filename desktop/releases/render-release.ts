/* A composed release as one PDF or a picture of each page, drawn by a hidden Chrome that lives for this one call. */
import { existsSync, mkdirSync } from 'node:fs';
import { basename, dirname, extname } from 'node:path';
import type { Browser, Page } from 'puppeteer-core';
import type { ReleaseRenderRequest } from '../../common/releases/generation';
import { launchChrome } from '../../server/lib/chrome';
import { isAtOrBelow } from '../../server/lib/path-key';
import { writeWhole } from '../../server/services/releases/library-files';
import { getReleasesRoot } from '../../server/services/releases/model-release-paths';
import { JPG_SCALE, PAGE_HEIGHT, PAGE_WIDTH_CSS, pagePath, planPages } from './page-geometry';

const JPEG_QUALITY = 92;

/** Gives the paths written, in page order. Never writes over a document. */
export async function renderRelease({ html, outputPath, format }: ReleaseRenderRequest): Promise<string[]> {
  const isDocument = (format === 'pdf' || format === 'jpg') && extname(outputPath) === `.${format}`;
  if (!isDocument || !isAtOrBelow(outputPath, getReleasesRoot())) {
    throw new Error(`${outputPath} is no PDF or JPG in the release library`);
  }
  const files = (await draw(html, format)).map((bytes, index) => ({
    bytes,
    path: pagePath(outputPath, index),
  }));

  const taken = files.find(({ path }) => existsSync(path));
  if (taken) throw new Error(`${basename(taken.path)} already exists`);
  mkdirSync(dirname(outputPath), { recursive: true });
  for (const { path, bytes } of files) writeWhole(path, bytes);
  return files.map(({ path }) => path);
}

async function draw(html: string, format: ReleaseRenderRequest['format']): Promise<Uint8Array[]> {
  const browser = await launchChrome({
    headless: true,
    pipe: true,
    args: ['--host-resolver-rules=MAP * ~NOTFOUND'],
    defaultViewport: {
      width: PAGE_WIDTH_CSS,
      height: PAGE_HEIGHT,
      deviceScaleFactor: format === 'jpg' ? JPG_SCALE : 1,
    },
  });
  try {
    const page = await openDocument(browser, html);
    if (format === 'jpg') return await photographPages(page);
    // On Chrome's own paper and margins the sheet would be shrunk or cut.
    return [await page.pdf({ printBackground: true, preferCSSPageSize: true })];
  } finally {
    await browser.close();
  }
}

/** The document is full of what people typed: it runs no script, and shows nothing but what it holds itself. */
async function openDocument(browser: Browser, html: string): Promise<Page> {
  const page = await browser.newPage();
  await page.setJavaScriptEnabled(false);
  await page.setOfflineMode(true);
  await page.setContent(html, { waitUntil: 'load' });
  return page;
}

async function photographPages(page: Page): Promise<Uint8Array[]> {
  const pictures: Uint8Array[] = [];
  for (const { top, height } of planPages(await page.evaluate(measureContent))) {
    const clip = { x: 0, y: top, width: PAGE_WIDTH_CSS, height };
    pictures.push(await page.screenshot({ type: 'jpeg', quality: JPEG_QUALITY, clip }));
  }
  return pictures;
}

interface PageElement {
  scrollHeight: number;
  lastElementChild: PageElement | null;
  querySelectorAll(selector: string): Iterable<PageElement>;
  getBoundingClientRect(): { bottom: number };
}
declare const document: PageElement & { documentElement: PageElement };
declare const window: { scrollY: number };

/** Runs in the page. A sheet keeps its height whatever overflows it; only the columns' last children show that. */
function measureContent(): number {
  const sheet = [...document.querySelectorAll('.page')].at(-1);
  if (!sheet) return document.documentElement.scrollHeight;
  const columns = [...sheet.querySelectorAll('.colL, .colR')];
  const boxes = [sheet, ...columns, ...columns.flatMap((column) => column.lastElementChild ?? [])];
  return Math.ceil(Math.max(...boxes.map((box) => box.getBoundingClientRect().bottom)) + window.scrollY);
}
