import { execFile } from 'node:child_process';
import { constants } from 'node:fs';
import { copyFile, mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';

/*
 * Draws a photographer's library, to try things out on and to measure with:
 *
 *     node tools/sample-library.mjs FOLDER [PHOTOS]
 *
 * PHOTOS is the number of photos in its largest folder, 10,000 unless told otherwise.
 */

const [library = '', photos = '10000'] = process.argv.slice(2);
if (!library || !/^\d+$/.test(photos)) {
  console.error('Usage: node tools/sample-library.mjs FOLDER [PHOTOS]');
  process.exit(2);
}

const { default: sharp } = await import('sharp');
const { ExifTool } = await import('exiftool-vendored');
const { default: ffmpeg } = await import('@ffmpeg-installer/ffmpeg');
const exiftool = new ExifTool({ maxProcs: availableParallelism() });

/** @typedef {{ name: string, keywords: string[], position?: number[] }} Place */

/** @type {[number, number][]} */
const SIZES = [
  [6000, 4000],
  [1200, 800],
  [800, 1200],
  [1000, 1000],
  [2400, 800],
  [900, 600],
  [160, 120],
];
const PLACES = [
  { name: '台南孔廟', keywords: ['台灣', '台南', '廟'], position: [22.9905, 120.2042] },
  { name: 'Café in Zürich', keywords: ['café', 'Zürich', 'morning'], position: [47.3769, 8.5417] },
  { name: 'Harbour bridge', keywords: ['Sydney', 'bridge', 'night'], position: [-33.8523, 151.2108] },
  { name: 'Red door', keywords: ['door', 'red', 'colour'] },
];
const ODD_NAMES = [
  'with spaces  and two',
  "it's mine",
  process.platform === 'win32' ? '“Best of”' : '"Best of" 100% #1?',
  'sunset 🌅 👩‍👩‍👧',
  '廟口夜市',
  'CAPITALS.FINAL',
  'Zoë & Søn [1] (copy)',
];

const shoots = await folder('Shoots');
const drawn = await Promise.all(
  SIZES.flatMap((size, row) => PLACES.map((place, column) => draw(size, place, row, column))),
);
const small = drawn.slice(PLACES.length);

const names = await folder('Odd names');
await Promise.all(
  ODD_NAMES.map((name, at) => copy(inTurn(small, at), join(names, name + (at % 2 ? '.JPG' : '.jpg')))),
);
await Promise.all([drawRaws(), drawClips(), breakFiles(), fillLargeFolder()]);
await exiftool.end();
console.log(`A library with ${photos} photos in its largest folder: ${library}`);

/** @param {string[]} path */
async function folder(...path) {
  const created = join(library, ...path);
  await mkdir(created, { recursive: true });
  return created;
}

/** @type {<Item>(list: Item[], at: number) => Item} */
function inTurn(list, at) {
  return /** @type {(typeof list)[number]} */ (list[at % list.length]);
}

/** @type {(from: string, to: string) => Promise<void>} */
function copy(from, to) {
  return copyFile(from, to, constants.COPYFILE_FICLONE);
}

/**
 * One photo of each size has no metadata at all, and every third one was taken with the camera upright.
 * @type {(size: [number, number], place: Place, row: number, column: number) => Promise<string>}
 */
async function draw([width, height], place, row, column) {
  const at = row * PLACES.length + column;
  const file = join(shoots, `${place.name} ${row + 1}.jpg`);
  await sharp(picture(width, height, at))
    .jpeg({ quality: 85 })
    .toFile(file);
  if (at % 4 !== row % 4) await describe(file, place, at);
  return file;
}

/** @type {(width: number, height: number, at: number) => Buffer} */
function picture(width, height, at) {
  const hue = (at * 47) % 360;
  const dots = Array.from({ length: 12 }, (_, dot) => {
    const [x, y, size] = [dot * 37 + at * 11, dot * 59 + at * 23, 3 + ((dot * 7) % 12)];
    return `<circle cx="${x % 100}%" cy="${y % 100}%" r="${size}%" fill="hsl(${hue + dot * 25} 70% 50% / 0.5)"/>`;
  });
  return Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
    <linearGradient id="sky" x2="0" y2="1"><stop stop-color="hsl(${hue} 60% 70%)"/>
    <stop offset="1" stop-color="hsl(${hue + 60} 50% 25%)"/></linearGradient>
    <rect width="100%" height="100%" fill="url(#sky)"/>${dots.join('')}</svg>`);
}

/** @type {(file: string, place: Place, at: number) => Promise<unknown>} */
function describe(file, { name, keywords, position }, at) {
  const tags = {
    'IPTC:CodedCharacterSet': 'UTF8',
    'IPTC:ObjectName': name,
    'XMP-dc:Title': name,
    'IPTC:Caption-Abstract': `${name}, seen on walk ${at}`,
    'IPTC:Keywords': [...keywords, `walk ${at}`],
    'EXIF:DateTimeOriginal': `20${10 + (at % 15)}:0${1 + (at % 9)}:1${at % 10} 08:30:00`,
    ...(at % 3 === 1 && { 'EXIF:Orientation#': 6 }),
    GPSLatitude: position?.[0],
    GPSLongitude: position?.[1],
  };
  return exiftool.write(file, tags, { writeArgs: ['-overwrite_original'] });
}

/** Most raw formats are TIFF files under another name. */
async function drawRaws() {
  const raws = await folder('Raw');
  for (const [at, extension] of ['dng', 'NEF', 'arw'].entries()) {
    const file = join(raws, `DSC_000${at}.tif`);
    await sharp(picture(1500, 1000, at))
      .tiff({ compression: 'lzw' })
      .toFile(file);
    await describe(file, inTurn(PLACES, at), at);
    await rename(file, file.replace('tif', extension));
  }
}

async function drawClips() {
  const clips = await folder('Clips');
  const sound = ['-f', 'lavfi', '-i', 'sine=440', '-shortest'];
  /** @type {(name: string, size: string, seconds: number, ...more: string[]) => Promise<unknown>} */
  const clip = (name, size, seconds, ...more) => {
    const source = ['-f', 'lavfi', '-i', `testsrc2=size=${size}:rate=25:duration=${seconds}`];
    const code = ['-c:v', 'libx264', '-preset', 'ultrafast', '-pix_fmt', 'yuv420p'];
    const args = ['-v', 'error', '-y', ...source, ...more, ...code, join(clips, name)];
    return promisify(execFile)(ffmpeg.path, args);
  };
  await Promise.all([
    clip('with sound.mp4', '1280x720', 8, ...sound),
    clip('without sound.mp4', '1280x720', 8),
    clip('upright.mov', '720x1280', 6, ...sound),
    clip('too short.mp4', '640x360', 1),
  ]);
}

async function breakFiles() {
  const broken = await folder('Broken');
  const whole = await readFile(inTurn(small, 0));
  await writeFile(join(broken, 'empty.jpg'), '');
  await writeFile(join(broken, 'half copied.jpg'), whole.subarray(0, whole.length / 2));
  await writeFile(join(broken, 'no picture.jpg'), 'This is a text.');
  await writeFile(join(broken, 'no clip.mp4'), 'This is a text.');
}

async function fillLargeFolder() {
  const large = await folder('Many photos');
  const numbers = Array(Number(photos)).keys();
  const work = async () => {
    for (const at of numbers) {
      await copy(inTurn(small, at), join(large, `IMG_${String(at + 1).padStart(5, '0')}.jpg`));
    }
  };
  await Promise.all(Array.from({ length: 16 }, work));
}
