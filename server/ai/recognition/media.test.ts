/*
 * Makes small pictures and a clip with sharp and ffmpeg, prepares them as for a model, and decodes
 * the result to check its size and single pixels. The files share one folder under the home
 * directory, with a subfolder for temporary frames that must be empty again after the video.
 */
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, it } from 'vitest';
import { FFMPEG_BIN, spawnPromise } from '../../services/media/ffmpeg';
import { prepareImageForAi, prepareVideoForAi } from './media';

const folder = mkdtempSync(join(homedir(), 'media-'));
const frames = join(folder, 'frames');
mkdirSync(frames);
// On POSIX systems os.tmpdir() reads this variable at each call, so leftover frames would show up
// here.
process.env.TMPDIR = frames;

async function look(base64 = '') {
  const { data, info } = await sharp(Buffer.from(base64, 'base64'))
    .raw()
    .toBuffer({ resolveWithObject: true });
  // Raw pixels lie row by row with their channels side by side, so the first value of a pixel is
  // its red.
  const redAt = (x: number, y: number) => data[(y * info.width + x) * info.channels]!;
  return { size: [info.width, info.height], redAt };
}

it('turns a photo upright before it is scaled, and never enlarges it', async () => {
  const file = join(folder, 'sideways.jpg');
  const picture = sharp({ create: { width: 400, height: 200, channels: 3, background: 'red' } });
  // Orientation 6 is a quarter turn: 400x200 is seen as 200x400, which fits into 100 as 50x100.
  await picture.withMetadata({ orientation: 6 }).toFile(file);
  expect((await look(await prepareImageForAi(file, 100))).size).toEqual([50, 100]);
  expect((await look(await prepareImageForAi(file, 768))).size).toEqual([200, 400]);
});

it('lays five frames in the order of time on one sheet, and leaves none behind', async () => {
  const file = join(folder, 'portrait.mp4');
  // Thirty frames fade from black to white, so brightness tells the time of a frame.
  await spawnPromise(FFMPEG_BIN, [
    '-f',
    'lavfi',
    '-i',
    'color=white:s=90x160:d=3:r=10',
    '-vf',
    'fade=in:0:30',
    file,
  ]);
  const { size, redAt } = await look((await prepareVideoForAi(file, 768))[0]);
  // Cells are at least 320x180, which makes a sheet of 960x360; scaled to 768 wide it is 288 high,
  // with cells of 256x144.
  expect(size).toEqual([768, 288]);
  const centres = [0, 1, 2, 3, 4].map((at) => redAt((at % 3) * 256 + 128, at < 3 ? 72 : 216));
  for (const [at, brightness] of centres.entries())
    expect(brightness).toBeGreaterThan((centres[at - 1] ?? 10) + 15);
  // The first point is in the empty sixth cell, the others in the margins beside the narrow fifth
  // frame. A precision of -1 allows a difference of up to 5.
  for (const background of [redAt(640, 216), redAt(276, 216), redAt(492, 216)])
    expect(background).toBeCloseTo(20, -1);
  expect(readdirSync(frames)).toEqual([]);
});

it('gives no picture of a broken video', async () => {
  writeFileSync(join(folder, 'broken.mp4'), 'no video');
  expect(await prepareVideoForAi(join(folder, 'broken.mp4'))).toEqual([]);
});
