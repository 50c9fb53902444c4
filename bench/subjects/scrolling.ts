import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { launchChrome } from '../../server/lib/chrome';
import { programFile } from '../../server/lib/program-dir';
import { atEnd } from '../endings';
import { type Finding, median } from '../findings';
import { markEveryPhoto } from '../marks';
import { drawPhotos } from '../photos';
import { startServer } from '../running-server';

const ROUNDS = 5;

export async function scrolling(folder: string): Promise<Finding[]> {
  const photos = drawPhotos(folder, 10_000);
  const server = await startServer(programFile('dist/page'));
  await server.ask('POST', '/api/workspaces', { path: photos });
  await server.ask('POST', '/api/metadata/scan-all', { path: photos });
  await markEveryPhoto(server, folder, photos);
  const files = readdirSync(photos).map((name) => ({ path: join(photos, name), mediaType: 'photo' }));
  await server.ask('POST', '/api/thumbnails/batch', { files });

  const browser = await launchChrome({ acceptInsecureCerts: true });
  atEnd(() => browser.close());
  const grid = await browser.newPage();
  await grid.setViewport({ width: 1400, height: 900 });
  await grid.goto(server.address);
  await grid.locator(`[data-folder-path="${photos}"]`).click();
  await grid.waitForSelector('[data-file-path] .agency-mark');
  const empty = await browser.newPage();
  await empty.setViewport({ width: 1400, height: 900 });
  await empty.setContent(
    '<div style="height: 900px; overflow: auto"><p data-file-path style="height: 1e6px">',
  );

  // Of a page with nothing to draw: beside frames that are all slow, none would count as late.
  const frameTime = median(await frameTimes(empty));
  const late: [number, number][] = [];
  for (let round = 0; round <= ROUNDS; round++) {
    late.push([await lateFrames(grid, frameTime), await lateFrames(empty, frameTime)]);
  }
  const counted = late.slice(1);
  const onPhone = await latePhoneFrames(await browser.newPage(), server.address, frameTime);
  return [
    {
      what: 'late frames in the grid',
      value: percent(median(counted.map(([inGrid]) => inGrid))),
      aim: 'under 2 %',
    },
    { what: 'late frames on an empty page', value: percent(median(counted.map(([, onEmpty]) => onEmpty))) },
    { what: 'late frames on a phone, four times slower', value: percent(onPhone), aim: 'under 2 %' },
  ];
}

async function latePhoneFrames(phone: Page, address: string, frameTime: number): Promise<number> {
  await phone.setViewport({ width: 390, height: 844, isMobile: true, hasTouch: true });
  await phone.goto(address);
  await phone.locator('main button:has(.lucide-folder)').click();
  await phone.waitForSelector('[data-filepath]');
  await phone.emulateCPUThrottling(4);
  const late: number[] = [];
  for (let round = 0; round <= ROUNDS; round++) late.push(await lateFrames(phone, frameTime));
  return median(late.slice(1));
}

/** The share of frames that took longer than one and a half while the page scrolls as fast as one can look. */
async function lateFrames(page: Page, frameTime: number): Promise<number> {
  const times = await frameTimes(page);
  return times.filter((time) => time > 1.5 * frameTime).length / times.length;
}

async function frameTimes(page: Page): Promise<number[]> {
  await page.bringToFront();
  return (await page.evaluate(`(async () => {
    let scroller = document.querySelector('[data-file-path], [data-filepath]');
    while (scroller.scrollHeight <= scroller.clientHeight || getComputedStyle(scroller).overflowY === 'visible') {
      scroller = scroller.parentElement;
    }
    const nextFrame = () => new Promise(requestAnimationFrame);
    const frames = [await nextFrame()];
    while (frames.length <= 300) {
      scroller.scrollTop += 40;
      frames.push(await nextFrame());
    }
    return frames.slice(1).map((time, at) => time - frames[at]);
  })()`)) as number[];
}

function percent(share: number): string {
  return `${(100 * share).toFixed(1)} %`;
}
