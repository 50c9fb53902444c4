import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, expect, it, vi } from 'vitest';
import { getExifTool, MOST_RAW_PREVIEWS, shutdownExifTool } from './exiftool-client';
import { FFMPEG_BIN, spawnPromise } from './ffmpeg';
import { renderPicture } from './picture';

const folder = mkdtempSync(join(tmpdir(), 'corvalo-picture-'));

afterAll(async () => {
  await shutdownExifTool();
  rmSync(folder, { recursive: true });
});

/** Its size, and which of its corners are light: top left, top right, bottom left, bottom right. */
async function look(jpeg: Buffer): Promise<[number, number, boolean[]]> {
  const { data, info } = await sharp(jpeg).greyscale().raw().toBuffer({ resolveWithObject: true });
  const corners = [0, info.width - 1, data.length - info.width, data.length - 1];
  return [info.width, info.height, corners.map((at) => data[at]! > 200)];
}

const render = async (path: string) => look(await renderPicture(path, 2048, { quality: 85 }));

/** Black in its top left quarter, and else transparent. */
const drawing = (background = '#000') =>
  sharp({ create: { width: 300, height: 200, channels: 4, background } })
    .extend({ right: 300, bottom: 200, background: '#0000' })
    .png();

it.each([
  ['white', '#000', [false, true, true, true]],
  ['grey where it could not be seen on white', '#fff', [true, false, false, false]],
])('puts what is transparent on %s', async (_, colour, corners) => {
  const path = join(folder, 'drawing.png');
  await drawing(colour).toFile(path);
  expect(await render(path)).toEqual([600, 400, corners]);
});

it('shows a BMP, and fails for what is none', async () => {
  const [source, path] = [join(folder, 'source.jpg'), join(folder, '100%d.BMP')];
  await drawing().flatten({ background: '#fff' }).toFile(source);
  await spawnPromise(FFMPEG_BIN, ['-i', source, '-update', '1', path]);
  expect(await render(path)).toEqual([600, 400, [false, true, true, true]]);
  writeFileSync(path, 'no picture');
  await expect(render(path)).rejects.toThrow();
});

it.each<[string, () => Promise<Buffer> | string]>([
  [
    'a drawing: a few shapes can keep a computer busy for hours',
    () => '<svg xmlns="http://www.w3.org/2000/svg" width="60" height="40"><rect width="30"/></svg>',
  ],
  ['an AVIF: a few kilobytes can fill the memory', () => drawing().avif({ effort: 0 }).toBuffer()],
  ['a GIF, for the same reason', () => drawing().gif().toBuffer()],
])('does not open %s', async (_, content) => {
  const path = join(folder, 'other.jpg');
  writeFileSync(path, await content());
  await expect(render(path)).rejects.toThrow('unsupported image format');
});

/** As cameras lay it out: a tiny picture first, and the large preview in a directory below it. */
function rawFile(preview: Buffer, orientation: number): Buffer {
  const directory = (entries: [tag: number, value: number][]) => {
    const bytes = Buffer.alloc(200);
    bytes.writeUInt16LE(entries.length);
    for (const [index, [tag, value]] of entries.entries()) {
      bytes.writeUInt16LE(tag, 2 + index * 12);
      bytes.writeUInt16LE(4, 4 + index * 12);
      bytes.writeUInt32LE(1, 6 + index * 12);
      bytes.writeUInt32LE(value, 10 + index * 12);
    }
    return bytes;
  };
  const tiny = Buffer.alloc(16 * 12 * 3, 128);
  const first = { 254: 1, 256: 16, 257: 12, 258: 8, 259: 1, 262: 2, 273: 408, 274: orientation, 277: 3 };
  const rest = { 278: 12, 279: tiny.length, 330: 208 };
  const below = { 254: 1, 259: 6, 513: 408 + tiny.length, 514: preview.length };
  const entries = (tags: Record<number, number>) =>
    Object.entries(tags).map(([tag, value]): [number, number] => [Number(tag), value]);
  const head = Buffer.from('II*\0\x08\0\0\0', 'latin1');
  return Buffer.concat([
    head,
    directory(entries({ ...first, ...rest })),
    directory(entries(below)),
    tiny,
    preview,
  ]);
}

it.each([1, 2, 3, 4, 5, 6, 7, 8])(
  'shows the largest preview of a raw file upright (%d)',
  async (orientation) => {
    const preview = await drawing().flatten({ background: '#fff' }).jpeg().toBuffer();
    const path = join(folder, `${orientation}.nef`);
    writeFileSync(path, rawFile(preview, orientation));
    const marked = await sharp(preview).withMetadata({ orientation }).toBuffer();
    expect(await render(path)).toEqual(await look(await sharp(marked).autoOrient().toBuffer()));
  },
);

it('gets a large preview in one piece: with each, the client of ExifTool looks through all that has come', async () => {
  const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const;
  const preview = await sharp({
    create: { width: 2000, height: 1500, channels: 3, background: 'grey', noise },
  })
    .jpeg({ quality: 100 })
    .toBuffer();
  const path = join(folder, 'large.nef');
  writeFileSync(path, rawFile(preview, 1));
  const pieces: number[] = [];
  getExifTool().batchCluster.on('taskData', ({ length }) => pieces.push(length));
  const [width, height] = await render(path);
  expect([width, height, pieces.filter((length) => length > 100)]).toEqual([
    2000,
    1500,
    [expect.any(Number)],
  ]);
});

it.runIf(process.platform !== 'win32')(
  'texts are written while a drive gives nothing of its raw files',
  async () => {
    const asleep = Array.from({ length: MOST_RAW_PREVIEWS + 1 }, (_, at) => join(folder, `asleep${at}.nef`));
    // Whoever opens one waits until somebody writes there.
    execFileSync('mkfifo', asleep);
    // ExifTool does so after 30 seconds.
    const givesUp = vi.fn();
    const drawn = Promise.allSettled(asleep.map((path) => render(path).finally(givesUp)));
    const photo = join(folder, 'photo.png');
    await drawing().toFile(photo);
    await getExifTool().write(photo, { Title: 'Harbour' }, ['-overwrite_original']);
    expect(await getExifTool().read(photo)).toMatchObject({ Title: 'Harbour' });
    expect(givesUp).not.toHaveBeenCalled();
    for (const path of asleep) rmSync(path);
    await shutdownExifTool();
    await drawn;
  },
);

it.each([
  ['jpg', 'jpeg'],
  ['png', 'jpeg'],
  ['webp', 'webp'],
  ['png', 'png'],
  ['tif', 'tiff'],
] as const)('outlives a .%s that gets shorter while it is drawn (%s)', async (extension, format) => {
  const [large, small] = [join(folder, `large.${extension}`), join(folder, 'small.png')];
  const noise = { type: 'gaussian', mean: 128, sigma: 20 } as const;
  const coarse = sharp({ create: { width: 1000, height: 750, channels: 3, background: 'grey', noise } });
  await coarse.resize(4000, 3000).toFormat(format).toFile(large);
  await drawing().toFile(small);
  const drawn = renderPicture(large, 4000, {});
  // Begun after it, and done long before it.
  await renderPicture(small, 8, {});
  truncateSync(large, 4000);
  // If the image library has mapped the file, the system ends this process.
  await drawn.catch(() => {});
});
