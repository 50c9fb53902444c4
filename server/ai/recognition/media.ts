/* The one picture that a model is shown of a file, as base64 of a JPEG. */
import { readFile, rm } from 'node:fs/promises';
import type { Sharp } from 'sharp';
import { fetchFromCloud } from '../../lib/entries';
import { extractKeyframes } from '../../services/media/keyframes';
import { loadSharp, renderPicture } from '../../services/media/picture';

const DEFAULT_IMAGE_SIZE = 256;
const MONTAGE_MAX_SIDE = 1024;
const MONTAGE_COLS = 3;
const MONTAGE_ROWS = 2;
const KEYFRAMES = 5;
const MIN_CELL_WIDTH = 320;
const JPEG = { quality: 85 };

export async function prepareImageForAi(filePath: string, maxSide = DEFAULT_IMAGE_SIZE): Promise<string> {
  await fetchFromCloud(filePath);
  return (await renderPicture(filePath, maxSide, JPEG)).toString('base64');
}

/** A contact sheet, or the only frame there is. Empty when the video gives none. */
export async function prepareVideoForAi(filePath: string, maxSide = MONTAGE_MAX_SIDE): Promise<string[]> {
  const files = await extractKeyframes(filePath, KEYFRAMES, maxSide);
  try {
    const frames = await Promise.all(files.map(openFrame));
    const picture = frames.length > 1 ? await buildMontage(frames, maxSide) : frames[0];
    return picture ? [await encode(picture, maxSide)] : [];
  } finally {
    for (const file of files) await rm(file).catch(() => {});
  }
}

async function openFrame(file: string): Promise<Sharp> {
  const sharp = await loadSharp();
  return sharp(await readFile(file), { failOn: 'none' }).autoOrient();
}

async function encode(picture: Sharp, maxSide: number): Promise<string> {
  return (await fitInto(picture, maxSide, maxSide).jpeg(JPEG).toBuffer()).toString('base64');
}

function fitInto(picture: Sharp, width: number, height: number): Sharp {
  return picture.resize(width, height, { fit: 'inside', withoutEnlargement: true });
}

/** The frames in reading order, each in the middle of its cell. */
async function buildMontage(frames: Sharp[], maxSide: number): Promise<Sharp> {
  const sharp = await loadSharp();
  const cellWidth = Math.max(MIN_CELL_WIDTH, Math.floor(maxSide / MONTAGE_COLS));
  const cellHeight = Math.round((cellWidth * 9) / 16);
  const cells = frames.slice(0, MONTAGE_COLS * MONTAGE_ROWS).map(async (frame, at) => {
    const { input, raw } = await pixelsOf(fitInto(frame, cellWidth, cellHeight));
    const left = (at % MONTAGE_COLS) * cellWidth + Math.floor((cellWidth - raw.width) / 2);
    const top = Math.floor(at / MONTAGE_COLS) * cellHeight + Math.floor((cellHeight - raw.height) / 2);
    return { input, raw, left, top };
  });
  const size = { width: MONTAGE_COLS * cellWidth, height: MONTAGE_ROWS * cellHeight };
  const blank = sharp({ create: { ...size, channels: 3, background: { r: 20, g: 20, b: 20 } } });
  // In one pass the sheet would be scaled first, whatever the order of the calls, and the frames laid on afterwards.
  const { input, raw } = await pixelsOf(blank.composite(await Promise.all(cells)));
  return sharp(input, { raw });
}

async function pixelsOf(picture: Sharp) {
  const { data, info } = await picture.raw().toBuffer({ resolveWithObject: true });
  return { input: data, raw: { width: info.width, height: info.height, channels: info.channels } };
}
