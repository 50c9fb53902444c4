import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { basename, join } from 'node:path';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { renderRelease } from '../../desktop/releases/render-release';
import { getReleasesRoot } from '../../server/services/releases/model-release-paths';

const inLibrary = (name: string) => join(getReleasesRoot(), '陳大文', name);
const sheet = (content: string) => `<!doctype html>
  <style>@page { size: A4; margin: 0 } body { margin: 0 } .page, .colR { width: 794px; height: 1123px }</style>
  <div class="page"><div class="colR">${content}</div></div>`;
const block = (height: number, colour: string) =>
  `<div style="height: ${height}px; background: ${colour}"></div>`;

async function describePicture(path: string) {
  const { width, height } = await sharp(path).metadata();
  const means = (await sharp(path).stats()).channels.map(({ mean }) => mean);
  return `${basename(path)} ${width}x${height} ${['red', 'lime', 'blue'][means.indexOf(Math.max(...means))]}`;
}

test.each([
  ['a', block(1123, 'red'), ['a.jpg 2382x3369 red']],
  [
    'b',
    block(1123, 'red') + block(1123, 'lime') + block(254, 'blue'),
    ['b.jpg 2382x3369 red', 'b-02.jpg 2382x3369 lime', 'b-03.jpg 2382x762 blue'],
  ],
])('gives a picture of each page, also of what overflows the sheet (%s)', async (name, content, pictures) => {
  const paths = await renderRelease({
    html: sheet(content),
    outputPath: inLibrary(`${name}.jpg`),
    format: 'jpg',
  });
  expect(await Promise.all(paths.map(describePicture))).toEqual(pictures);
});

test('prints on A4, asks nobody for anything, and never writes over a document', async () => {
  const asked = vi.fn((_, res) => res.end());
  const server = createServer(asked).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const html = sheet(`陳大文 <img src="http://127.0.0.1:${(server.address() as AddressInfo).port}/">`);
  const outputPath = inLibrary('陳.pdf');
  expect(await renderRelease({ html, outputPath, format: 'pdf' })).toEqual([outputPath]);
  server.close();
  expect(asked).not.toHaveBeenCalled();
  const pdf = readFileSync(outputPath, 'latin1');
  expect(pdf.match(/\/MediaBox \[0 0 59[45][.\d]* 84[12]/g)).toHaveLength(1);

  await expect(renderRelease({ html: 'Other', outputPath, format: 'pdf' })).rejects.toThrow('already exists');
  expect(readFileSync(outputPath, 'latin1')).toBe(pdf);
});

test.each(['../../out.pdf', 'run.sh'])('refuses to write %s', async (name) => {
  await expect(renderRelease({ html: '', outputPath: inLibrary(name), format: 'pdf' })).rejects.toThrow(
    'release library',
  );
  expect(existsSync(inLibrary(name))).toBe(false);
});
