/*
 * Runs metadata writes against real files and a real ExifTool, and reads the outcome back from
 * disk. What they share is one temporary folder, a database in memory and the one ExifTool client
 * of the program. The folder is not emptied between tests, so pictures go by names of their own,
 * and checks on its whole content also see what earlier tests left. Where another program has to
 * step in at an exact moment, a test replaces a single call of the client's write and restores it
 * afterwards. Tests that stop ExifTool or change the environment put both back, since later ones
 * use the same client.
 */
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { ExifTool } from 'exiftool-vendored';
import sharp from 'sharp';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import type { ImageMetadata } from '../../../../common/library/records';
import { toWritableMetadata, type WritableMetadata } from '../../../../common/library/writable-metadata';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { isDraft } from '../../../lib/drafts';
import { withFileLock } from '../../../lib/turns/file-lock';
import { sleep } from '../../../lib/waits';
import { buildExifToolSpawnOptions, getExifTool, shutdownExifTool } from '../../media/exiftool-client';
import { findCachedThumbnail, generateThumbnail } from '../../media/thumbnails';
import { closeDatabase } from '../../storage/database';
import { readEmbeddedDateTags } from '../dates/video-dates';
import { getEditableMetadata, saveMetadataCache } from '../metadata-index';
import { emptyMetadata, parseMetadataFromFile } from './embedded-import';
import { writeMetadata as writeWithLock } from './exiftool-writer';
import type { FileTexts } from './text-tags';
import { writeStoredMetadata } from './write-back';
import { saveNote } from './write-notes';

let folder: string;

/**
 * The writer itself takes no lock here, so this wrapper does it. Calls for the same path therefore
 * queue up in the order in which they are made, which the tests on order and shutdown build on.
 */
const writeMetadata = (path: string, texts: FileTexts) =>
  withFileLock(path, () => writeWithLock(path, texts));

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'corvalo-exiftool-'));
  openMemoryDatabase();
});

afterAll(async () => {
  // ExifTool ends before the folder is deleted, so that no process of it is still at work on files
  // in there.
  await shutdownExifTool();
  closeDatabase();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * Makes a flat picture of 64 by 48 pixels, in the format that sharp takes from the extension. Tags
 * are put in by ExifTool itself, and with -overwrite_original, as it would otherwise leave a
 * backup beside the picture that the checks on folder contents would find.
 */
async function picture(name: string, tags: Record<string, string | string[]> = {}): Promise<string> {
  const path = join(folder, name);
  await sharp({ create: { width: 64, height: 48, channels: 3, background: '#246' } }).toFile(path);
  if (Object.keys(tags).length > 0) await getExifTool().write(path, tags, ['-overwrite_original']);
  return path;
}

/**
 * Fills up all fields that are not given with those of emptyMetadata(). A test that passes a bare
 * object instead names just the fields it wants written, and the rest of the file's texts stay.
 */
function metadata(values: Partial<ImageMetadata>): WritableMetadata {
  return toWritableMetadata({ ...emptyMetadata(), ...values });
}

/**
 * With -G0 the names carry their group, as in XMP:Title and IPTC:Keywords. Without it, the same
 * text in two groups could not be told apart.
 */
async function tagsOf(path: string): Promise<Record<string, unknown>> {
  return { ...(await getExifTool().read(path, ['-G0'])) };
}

/** For what another program does between the draft and the moment in which it takes the place of the photo. */
function onceDrafted(happens: () => void) {
  const client = getExifTool();
  const write = client.write.bind(client);
  return vi.spyOn(client, 'write').mockImplementationOnce(async (...args) => {
    const result = await write(...args);
    happens();
    return result;
  });
}

/** As a write that was killed does. */
function leaveCopy(path: string): string {
  // This is the name ExifTool gives its own unfinished copy. The time of 1e9 seconds lies in 2001,
  // so the copy looks long abandoned, while the tests with a slow program make a fresh one that
  // has to be respected.
  const copy = `${path}_exiftool_tmp`;
  writeFileSync(copy, 'half a picture');
  utimesSync(copy, 1e9, 1e9);
  return copy;
}

/**
 * Each text holds something that could get lost on the way to ExifTool: quotes, entities that must
 * not be decoded, characters beyond 16 bits, and a title longer than the 64 characters IPTC
 * provides for. Among the keywords, "-all=" would delete all tags if it were taken for an
 * argument, "#1" would be a comment in an argument file, and "a, b" must stay one keyword.
 */
const TEXTS = {
  title: `Zwei 香港 "Türme" 😀 &copy; ${'sehr '.repeat(20)}hoch`,
  description: "<= 日落 'am' Hafen; AT&T &amp; 😀",
  keywords: ['香港', '-all=', 'a, b', '#1', '😀'],
  copyright: '© Ann Größe',
  creator: 'Ann "Ñ"',
  country: 'Côte d’Ivoire',
};

describe('a write', () => {
  it.each(['jpg', 'png', 'tiff', 'webp'])('puts every text into a .%s as it is', async (ext) => {
    const path = await picture(`texts.${ext}`);
    await writeMetadata(path, metadata(TEXTS));
    const tags = await tagsOf(path);
    expect(tags).toMatchObject({
      'XMP:Title': TEXTS.title,
      'XMP:Description': TEXTS.description,
      'XMP:Subject': TEXTS.keywords,
      'XMP:Rights': TEXTS.copyright,
      'XMP:Creator': [TEXTS.creator],
      'XMP:Country': TEXTS.country,
    });
    // WebP has no place for IPTC.
    if (ext !== 'webp') {
      expect(tags).toMatchObject({
        'IPTC:ObjectName': TEXTS.title,
        'IPTC:Caption-Abstract': TEXTS.description,
        'IPTC:Keywords': TEXTS.keywords,
        'IPTC:CopyrightNotice': TEXTS.copyright,
        'IPTC:By-line': TEXTS.creator,
        'IPTC:Country-PrimaryLocationName': TEXTS.country,
      });
      // Our own reader drops the double quotes from a title, but leaves them in keywords and
      // descriptions, so the expected title is stripped of them first.
      const { title, description, keywords } = await parseMetadataFromFile(path);
      expect([title, keywords]).toEqual([TEXTS.title.replaceAll('"', ''), TEXTS.keywords]);
      expect(description).toBe(TEXTS.description);
    }
    // Windows reads this tag as UTF-16.
    expect(readFileSync(path).includes(Buffer.from(TEXTS.description, 'utf16le'))).toBe(true);
  });

  it('replaces keywords and keeps all that it has nothing for', async () => {
    // There are more old keywords than new ones, three against two in IPTC, so one that was left
    // over would show.
    const path = await picture('latin.jpg', {
      'IPTC:Keywords': ['old', 'older', 'oldest'],
      'XMP-dc:Subject': ['old', 'older'],
      'IPTC:City': 'München',
      'IPTC:Country-PrimaryLocationName': 'Österreich',
      'IPTC:SupplementalCategories': ['Küche', 'b'],
      'IPTC:CopyrightNotice': '© Jörg',
      'XMP-dc:Creator': ['Jörg', 'Ann'],
    });
    await writeMetadata(path, { title: '香港', keywords: ['new', 'newer'], country: '' });
    expect(await tagsOf(path)).toMatchObject({
      'IPTC:Keywords': ['new', 'newer'],
      'XMP:Subject': ['new', 'newer'],
      'IPTC:City': 'München',
      'IPTC:Country-PrimaryLocationName': 'Österreich',
      'IPTC:SupplementalCategories': ['Küche', 'b'],
      'IPTC:CopyrightNotice': '© Jörg',
      'XMP:Creator': ['Jörg', 'Ann'],
    });
    // Here the object is filled up, so it carries the empty keywords as well. Unlike the empty
    // country above, these take the old ones out of both groups.
    await writeMetadata(path, metadata({ title: 'x' }));
    const tags = await tagsOf(path);
    expect([tags['IPTC:Keywords'], tags['XMP:Subject']]).toEqual([undefined, undefined]);
  });

  it('and the reading of dates run no JSON text of the file as a program', async () => {
    // An ExifTool that would run them ends at these.
    const photo = await picture('json.jpg', {
      'EXIF:XiaomiSettings': '{"adjustmentsSettingsStatisticsLightMap":{"a":{"b":1}}}',
      'EXIF:CreateDate': '2024:05:01 18:30:05',
    });
    const video = join(folder, 'json.mp4');
    const position = 'LIGOGPSINFO {"status":"A","Longitude":1,"Latitude":{"a":{"b":1}';
    // A tiny MP4 built by hand: an empty box of 8 bytes, then a udta box whose length is 8 for its
    // header plus the text, here 8 + 63 = 71. That length is written as one character, so it must
    // stay below 128, where UTF-8 would make two bytes of it.
    writeFileSync(video, `\0\0\0\x08free\0\0\0${String.fromCharCode(8 + position.length)}udta${position}`);
    expect(await readEmbeddedDateTags(photo)).toEqual({ tags: ['2024-05-01T18:30:05'], isWhole: true });
    expect(await readEmbeddedDateTags(video)).toEqual({ tags: [], isWhole: true });
    await writeMetadata(photo, metadata({ title: 'Title' }));
    expect((await tagsOf(photo))['XMP:Title']).toBe('Title');
  });

  it('follows earlier ones of the same file, also when they fail', async () => {
    const path = join(folder, 'late.jpg');
    // All four are queued at once, before the file exists. The first fails for want of it, the
    // second makes it while holding the lock, and the last two then find it. A failure must not
    // block those behind it.
    const [failed, ...others] = await Promise.allSettled([
      writeMetadata(path, metadata({ title: 'Nowhere' })),
      withFileLock(path, async () => {
        await picture('late.jpg');
        leaveCopy(path);
      }),
      writeMetadata(path, metadata({ title: 'First', keywords: ['a', 'b', 'c'] })),
      writeMetadata(path, metadata({ title: 'Second', keywords: ['c', 'd'] })),
    ]);
    expect(failed).toMatchObject({ reason: { message: expect.stringMatching(/no such file/) } });
    expect(others.map(({ status }) => status)).toEqual(['fulfilled', 'fulfilled', 'fulfilled']);
    expect(await tagsOf(path)).toMatchObject({ 'XMP:Title': 'Second', 'IPTC:Keywords': ['c', 'd'] });
  });

  it('never loses the photo to another program that writes it too', async () => {
    const path = await picture('shared.jpg');
    // Two processes of the other program would lose the photo to each other.
    const other = new ExifTool({ maxProcs: 1 });
    // Forty writes start together, twenty from each side. The other program may fail as it likes,
    // but ours may give up with EBUSY alone. Whoever wins, the picture must still decode and no
    // draft may remain.
    const writes = Array.from({ length: 20 }, (_, i) => [
      other.write(path, { Title: `Theirs ${i}` }, ['-overwrite_original']).catch(() => {}),
      writeMetadata(path, metadata({ title: `Ours ${i}` })).catch((error) =>
        expect(error.code).toBe('EBUSY'),
      ),
    ]);
    await Promise.all(writes.flat());
    await other.end();
    expect(await sharp(path).metadata()).toMatchObject({ width: 64, height: 48 });
    expect(readdirSync(folder).filter((name) => name.endsWith('.part'))).toEqual([]);
  });

  it('leaves another program the copy that it is slow to put in the place of the photo', async () => {
    const path = await picture('slow.jpg');
    const copy = `${path}_exiftool_tmp`;
    copyFileSync(path, copy);
    const ours = writeMetadata(path, metadata({ title: 'Ours' }));
    // Our write has to be waiting all this time. Had it gone ahead, the rename below would put the
    // old copy over it and the title would be gone.
    await sleep(2000);
    renameSync(copy, path);
    await ours;
    expect((await parseMetadataFromFile(path)).title).toBe('Ours');
  });

  it('leaves it also when the other program is held up for longer', async () => {
    const path = await picture('held.jpg');
    const copy = `${path}_exiftool_tmp`;
    copyFileSync(path, copy);
    // Nobody ever puts this copy into place. The write must then stop waiting and succeed, yet
    // still not delete a copy that is so fresh.
    await writeMetadata(path, metadata({ title: 'Ours' }));
    expect(existsSync(copy)).toBe(true);
  });

  it('leaves what another program has put in the place of the photo meanwhile, of the same size too', async () => {
    const path = await picture('same size.jpg');
    // Reversing the bytes gives other content of exactly the same length, so the size alone cannot
    // reveal the exchange.
    const theirs = readFileSync(path).reverse();
    const write = onceDrafted(() => writeFileSync(path, theirs));
    await expect(writeMetadata(path, { title: 'Ours' })).rejects.toMatchObject({ code: 'EBUSY' });
    write.mockRestore();
    expect(readFileSync(path)).toEqual(theirs);
  });

  it.each([
    ['leaves the next scan, which has got the name meanwhile, of the same size and time', 'red'],
    ['writes into a scan whose drive has given it another number meanwhile', '#246'],
  ])('%s', async (_, background) => {
    const [path, next] = [join(folder, 'scan.tiff'), join(folder, 'next.tiff')];
    // Both scans get the same size, as they are uncompressed, and the same time. After the rename,
    // only the content tells a different scan (red) from the same one under a new file number
    // (#246). The first must be left with EXCHANGED, the second written.
    for (const [scan, colour] of [
      [path, '#246'],
      [next, background],
    ] as const) {
      const image = sharp({ create: { width: 64, height: 48, channels: 3, background: colour } });
      await image.tiff({ compression: 'none' }).toFile(scan);
      utimesSync(scan, 1e9, 1e9);
    }
    expect(statSync(next).size).toBe(statSync(path).size);
    const theirs = readFileSync(next);
    const write = onceDrafted(() => renameSync(next, path));
    const writing = writeMetadata(path, { title: 'Ours' });
    if (background === 'red') await expect(writing).rejects.toMatchObject({ code: 'EXCHANGED' });
    else await writing;
    write.mockRestore();
    expect(readFileSync(path).equals(theirs)).toBe(background === 'red');
    expect((await tagsOf(path))['XMP:Title']).toBe(background === 'red' ? undefined : 'Ours');
    expect(readdirSync(folder).filter(isDraft)).toEqual([]);
  });

  it('leaves a JPEG that is still being copied, and not one that was cut off long ago', async () => {
    const path = await picture('copied.jpg');
    const whole = readFileSync(path);
    const half = whole.subarray(0, -20);
    writeFileSync(path, half);
    await expect(writeMetadata(path, { title: 'Early' })).rejects.toMatchObject({ code: 'EBUSY' });
    expect(readFileSync(path)).toEqual(half);

    // Moving the clock on by eleven minutes makes the file look old without touching it. A JPEG
    // without its end counts as still being copied while it is fresh, and as cut off for good once
    // it has been left alone for long.
    const later = Date.now() + 11 * 60_000;
    const now = vi.spyOn(Date, 'now').mockReturnValue(later);
    await writeMetadata(path, { title: 'Late' });
    // The write itself has just changed the file.
    now.mockRestore();
    // The clock is right again and the file was changed a moment ago, by us. It is still cut off,
    // but our own change must not make it pass for a copy under way.
    await writeMetadata(path, { keywords: ['sea'] });
    expect(await tagsOf(path)).toMatchObject({ 'XMP:Title': 'Late', 'XMP:Subject': ['sea'] });
    // The same cut bytes put there by someone else are refused again, so the leave given to our
    // own result does not carry over to them.
    writeFileSync(path, half);
    await expect(writeMetadata(path, { title: 'Early' })).rejects.toMatchObject({ code: 'EBUSY' });
  });

  it('leaves a TIFF of which only the beginning has been copied into its place', async () => {
    const path = await picture('copied.tiff');
    // Keeps the 8 bytes of the TIFF header and blanks the rest. The file has its full size and a
    // valid beginning, but no directory or picture behind it.
    const half = readFileSync(path).fill(0, 8);
    writeFileSync(path, half);
    await expect(writeMetadata(path, { title: 'Early' })).rejects.toThrow('No picture was found');
    expect(readFileSync(path)).toEqual(half);
  });

  it.each(['jpg', 'png'])('leaves a .%s as it is when the write would change its picture', async (ext) => {
    const path = await picture(`guarded.${ext}`);
    const bytes = readFileSync(path);
    const other = await sharp(bytes).negate().toBuffer();
    const write = vi.spyOn(getExifTool(), 'write').mockImplementationOnce(async (_file, _tags, args) => {
      // Plays an ExifTool that delivers a draft with inverted colours. The second argument is the
      // name pattern of the draft, in which %d stands for the folder, so this depends on the order
      // of the writer's arguments.
      writeFileSync(join(folder, (args as string[])[1]!.replace('%d', '')), other);
      return { created: 0, updated: 1, unchanged: 0 };
    });
    await expect(writeMetadata(path, { title: 'New' })).rejects.toThrow('would have changed the picture');
    write.mockRestore();
    expect(readFileSync(path)).toEqual(bytes);
  });

  it.each([1, 2])('leaves a photo whose film behind %i picture(s) would be cut off', async (pictures) => {
    const path = await picture('film.jpg');
    const photo = readFileSync(path);
    const film = Buffer.alloc(100_000, '....ftypmp42');
    // A phone's list of what it has put there: one entry, which begins and ends so many bytes before the list.
    const list = (size: number) => {
      const bytes = Buffer.from(`SEFH${'.'.repeat(24)}SEFT`);
      // The six numbers fill the 24 bytes between SEFH and SEFT. The fourth says how far before
      // the list the entry begins, the fifth how long it is. Both are 100,000 for a sound list.
      // The damaged one claims 100,001, one byte more than there is room for.
      const values = [106, 1, 0x0a30_0000, film.length, size, 24];
      for (const [at, value] of values.entries()) bytes.writeUInt32LE(value, 4 + 4 * at);
      return bytes;
    };
    const parts = Array.from({ length: pictures }, () => photo);
    writeFileSync(path, Buffer.concat([...parts, film, list(film.length)]));
    await writeMetadata(path, { title: 'Whole' });
    expect(readFileSync(path).includes(film)).toBe(true);

    // ExifTool drops what has a damaged list.
    const damaged = Buffer.concat([...parts, film, list(film.length + 1)]);
    writeFileSync(path, damaged);
    await expect(writeMetadata(path, { title: 'New' })).rejects.toThrow('cut off the film');
    expect(readFileSync(path).equals(damaged)).toBe(true);
  });

  it("writes into a photo whose camera has put a preview behind it, which goes to the photo's head", async () => {
    const path = await picture('preview.jpg');
    const photo = readFileSync(path);
    // Two directories, and in the second one the camera's own: how long its preview is, and where.
    const directories = [
      '4d4d002a00000008 0001 8769000400000001 0000001a 00000000 0001 927c000700000024 0000002c 00000000',
      '414f43004d4d 0002 0003000400000001 00000000 0004000400000001 00000000 00000000',
    ];
    const exif = Buffer.from(directories.join('').replaceAll(' ', ''), 'hex');
    // Offset 60 holds the length of the preview and 72 its place, counted from the start of the
    // EXIF block. Up to the preview lie the 80 bytes of that block and the photo without its first
    // two bytes, hence the minus 2.
    exif.writeUInt32BE(photo.length, 60);
    exif.writeUInt32BE(photo.length + exif.length - 2, 72);
    const head = Buffer.from([0xff, 0xd8, 0xff, 0xe1, 0, exif.length + 8, ...Buffer.from('Exif\0\0')]);
    writeFileSync(path, Buffer.concat([head, exif, photo.subarray(2), photo]));
    await writeMetadata(path, { description: 'New' });
    expect((await parseMetadataFromFile(path)).description).toBe('New');
    // The first match has to begin within 80 + 100 = 180 bytes, which is where the preview lies
    // once it has moved into the camera's own directory.
    expect(readFileSync(path).indexOf(photo.subarray(4))).toBeLessThan(exif.length + 100);
  });

  it.each([
    ['fill bytes', [0xff, 0xff]],
    ['stray bytes', [1, 2, 3]],
  ])('writes into a JPEG with %s between its segments', async (name, odd) => {
    const path = await picture(`${name}.jpg`);
    const bytes = readFileSync(path);
    // The first segment's length stands at offset 4 and counts its own two bytes, so with a length
    // of 67 the next segment would begin at 71. The odd bytes go exactly between the two.
    const second = 4 + bytes.readUInt16BE(4);
    writeFileSync(path, Buffer.concat([bytes.subarray(0, second), Buffer.from(odd), bytes.subarray(second)]));
    await writeMetadata(path, { title: 'New' });
    expect((await parseMetadataFromFile(path)).title).toBe('New');
  });

  it('keeps to the folder of the photo, whatever that is called', async () => {
    // ExifTool replaces %d, %f and %e in name patterns with folder, name and extension. Taken as
    // such, these would send the draft or the photo to some other place.
    const odd = join(folder, "100%d %f's");
    mkdirSync(odd);
    const path = await picture(`${basename(odd)}/%e.jpg`);
    chmodSync(path, 0o640);
    await writeMetadata(path, metadata({ title: 'Odd' }));
    expect((await tagsOf(path))['XMP:Title']).toBe('Odd');
    expect(readdirSync(odd)).toEqual(['%e.jpg']);
    if (process.platform !== 'win32') expect(statSync(path).mode & 0o777).toBe(0o640);
  });

  it('makes no folder anew: that of a drive that was unplugged would pass for an empty drive', async () => {
    const drive = join(folder, 'drive');
    await expect(writeMetadata(join(drive, 'a.jpg'), metadata({ title: 'x' }))).rejects.toThrow();
    expect(existsSync(drive)).toBe(false);
  });

  // Windows takes the place away with the drive.
  it.skipIf(process.platform === 'win32')(
    'no folder comes into being at the place of a drive that is unmounted during a write',
    async () => {
      const place = join(folder, 'mounted');
      mkdirSync(join(place, 'Trip'), { recursive: true });
      const path = await picture('mounted/Trip/a.jpg');
      const client = getExifTool();
      const writeOurs = client.write.bind(client);
      const write = vi.spyOn(client, 'write').mockImplementationOnce((...args) => {
        // An empty folder takes the place of the full one, as a mount point looks once its drive
        // is gone. The real write then runs against it and must not create Trip there.
        renameSync(place, `${place}.away`);
        mkdirSync(place);
        return writeOurs(...args);
      });
      await expect(writeMetadata(path, { title: 'New' })).rejects.toThrow();
      write.mockRestore();
      expect(readdirSync(place)).toEqual([]);
    },
  );

  it('leaves the row fresh', async () => {
    const path = await picture('fresh.jpg');
    // The row is stored with the file's time before the write and asked for with the time after
    // it, and must still give its title.
    saveMetadataCache(path, statSync(path).mtimeMs, { ...emptyMetadata(), title: 'Title' });
    await writeMetadata(path, metadata({ title: 'Title' }));
    expect(getEditableMetadata(path, statSync(path).mtimeMs)?.title).toBe('Title');
  });

  it('leaves the thumbnails as they are, and they count for the new file', async () => {
    const path = await picture('shown.jpg', { 'EXIF:DateTimeOriginal': '2026:08:01 10:00:00' });
    const made = [await generateThumbnail(path), await generateThumbnail(path, 512)];
    await writeMetadata(path, metadata({ title: 'Title' }));
    expect([await findCachedThumbnail(path), await findCachedThumbnail(path, 512)]).toEqual(made);
  });

  it('never touches a video, but removes what a killed write left', async () => {
    const path = join(folder, 'CLIP.MP4');
    writeFileSync(path, 'video');
    const copy = leaveCopy(path);
    await writeMetadata(path, metadata({ title: 'Title' }));
    expect(readFileSync(path, 'utf8')).toBe('video');
    expect(existsSync(copy)).toBe(false);
    expect(await writeStoredMetadata(path)).toBe('skipped-video');
  });

  // Each line that reaches ExifTool is an argument of its own.
  it.skipIf(process.platform === 'win32').each(['\n', '\r', '\0'])(
    'refuses a path with the control character %j',
    async (character) => {
      const other = await picture('other.jpg', { 'XMP-dc:Title': 'Mine' });
      // If this path were split at the control character, its middle part would be an argument
      // that sets a title, and its end would name the other picture. That picture must keep its
      // own title.
      const path = `${folder}/a${character}-XMP-dc:Title=Injected${character}${other}`;
      await expect(writeMetadata(path, metadata({ title: 'x' }))).rejects.toThrow();
      await expect(getExifTool().read(path)).rejects.toThrow(/control character/);
      expect((await tagsOf(other))['XMP:Title']).toBe('Mine');
    },
  );
});

it('writes what is stored, and never blanks a file that has nothing stored', async () => {
  const path = await picture('stored.jpg', { 'XMP-dc:Title': 'Its own' });
  expect(await writeStoredMetadata(path)).toBe('no-metadata');
  // A row with nothing but a country does not count as something to write, so the file's own title
  // survives. Keywords do count, as the next steps show.
  saveMetadataCache(path, 1, { ...emptyMetadata(), country: 'Peru' });
  expect(await writeStoredMetadata(path)).toBe('no-metadata');
  expect((await tagsOf(path))['XMP:Title']).toBe('Its own');
  saveMetadataCache(path, 1, { ...emptyMetadata(), keywords: ['sea'] });
  expect(await writeStoredMetadata(path)).toBe('written');
  expect((await tagsOf(path))['XMP:Subject']).toEqual(['sea']);
  // A title that was deleted, and is not out of the file yet.
  saveNote({ path, fields: ['title'] });
  expect(await writeStoredMetadata(path)).toBe('written');
  expect((await tagsOf(path))['XMP:Title']).toBeUndefined();
  rmSync(path);
  expect(await writeStoredMetadata(path)).toEqual({ error: expect.stringMatching(/no such file/) });
});

it('ends only after the writes that wait, and starts again when asked', async () => {
  const path = await picture('quit.jpg');
  const writes = ['1', '2', '3'].map((title) => writeMetadata(path, metadata({ title })));
  // The client is fetched before the shutdown, as asking for it afterwards starts a new one. The
  // three writes are not awaited yet, so the shutdown has to let them finish.
  const ending = getExifTool();
  await shutdownExifTool();
  expect(ending.ended).toBe(true);
  expect(await Promise.allSettled(writes)).toEqual(
    writes.map(() => ({ status: 'fulfilled', value: undefined })),
  );
  // ExifTool's JSON gives a text of digits as a number, hence 3 and not '3'. Reading it also shows
  // that ExifTool starts again.
  expect((await tagsOf(path))['XMP:Title']).toBe(3);

  await shutdownExifTool({ forGood: true });
  await expect(writeMetadata(path, metadata({ title: 'late' }))).rejects.toThrow('ending');
  // After a shutdown for good, writes are refused. This plain one lifts that again for the tests
  // that follow.
  await shutdownExifTool();
});

it("reads the user's own settings of ExifTool", async () => {
  const path = await picture('settings.jpg');
  const tag = `Mine => { Require => 'FileName', ValueConv => '"mine: $val"' }`;
  const settings = `%Image::ExifTool::UserDefined = ('Image::ExifTool::Composite' => { ${tag} });`;
  writeFileSync(join(folder, '.ExifTool_config'), `${settings} 1;`);
  // ExifTool reads its settings when it starts. It is stopped before the variable is set, and
  // again at the end, so that no later test meets a process with these settings.
  await shutdownExifTool();
  vi.stubEnv('EXIFTOOL_HOME', folder);
  expect(await tagsOf(path)).toMatchObject({ 'Composite:Mine': 'mine: settings.jpg' });
  vi.unstubAllEnvs();
  await shutdownExifTool();
});

it.each([
  [undefined, { LANG: 'C' }],
  ['  ', { LANG: 'C' }],
  ['/opt/exiftool', { LANG: 'C', EXIFTOOL_HOME: '/opt/exiftool' }],
])('shows ExifTool little of the environment (home %j)', (home, env) => {
  vi.stubEnv('EXIFTOOL_HOME', home);
  expect(buildExifToolSpawnOptions()).toMatchObject({ env, windowsHide: true, shell: false });
  // toMatchObject would let extra variables pass, also in the case where the home is blank or not
  // set. This comparison demands exactly the expected ones.
  expect(buildExifToolSpawnOptions().env).toEqual(env);
  vi.unstubAllEnvs();
});
