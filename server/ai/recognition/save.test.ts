/*
 * Runs recognizeAndSaveOnce on real photos and clips against a local model server and an index in
 * memory, and checks what reaches the index, the file and the prompts. A test draws a photo,
 * stores settings, may write hints into the folder's data.txt, scripts the replies and then reads
 * the record or the file back. The server's reply and fault hooks also set the time: code put
 * there runs while a question is open, so that edits, renames and stops fall between the read
 * before the question and the store after it. Texts reach the file in the background, so
 * fileLocksFree is awaited before a test compares the file itself.
 */
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { openMemoryDatabase, storeSettings } from '../../../tests/memory-database';
import {
  type ModelServer,
  STOCK_REPLY,
  startModelServer,
} from '../../../tests/stand-ins/models/model-server';
import { pathKey } from '../../lib/path-key';
import { fileLocksFree } from '../../lib/turns/file-lock';
import {
  drainFileChanges,
  dropPendingFileChanges,
  forgetVanished,
  queueFileAdd,
  queueFileDelete,
} from '../../services/library/watch/file-changes';
import { getExifTool, shutdownExifTool } from '../../services/media/exiftool-client';
import { FFMPEG_BIN, spawnPromise } from '../../services/media/ffmpeg';
import { parseMetadataFromFile, readMetadata } from '../../services/metadata/embedded/embedded-import';
import { stopFileUpdates } from '../../services/metadata/embedded/file-updates';
import { setFolderFlag } from '../../services/metadata/folder-flags';
import { patchMetadata, setShotSpeed } from '../../services/metadata/metadata-edits';
import { getEditableMetadata } from '../../services/metadata/metadata-index';
import { holdKey, releaseKey } from '../../services/sources/index-gate';
import { addWorkspace, invalidateSourceRoots } from '../../services/sources/workspaces';
import { closeDatabase } from '../../services/storage/database';
import { pinnedOllamaBinaryPath, pinnedOllamaDir } from '../ollama/runtime';
import { recognizeAndSaveOnce } from './save';

// With spy the module keeps its real functions, but single calls can be replaced. The test of the
// silent drive needs this to hold back one call of stat.
vi.mock('node:fs/promises', { spy: true });

let model: ModelServer;
let folder: string;

// The folder is new for each test, so hints, flags and records of one test cannot meet the paths
// of another. The settings come after the database is open, and point recognition to the local
// server.
beforeEach(async () => {
  folder = mkdtempSync(join(homedir(), 'shoot-'));
  model = await startModelServer();
  openMemoryDatabase();
  storeSettings({ ollamaUrl: model.url });
});

// A write into the file may still run when a test has its result. The locks and updates therefore
// come to rest first, while the database is still open.
afterEach(async () => {
  await fileLocksFree();
  await stopFileUpdates();
  await model.close();
  closeDatabase();
});

afterAll(() => shutdownExifTool());

/**
 * Calling this again with the same name draws the file anew and so drops its tags, which some
 * tests use as a fresh export. With -overwrite_original ExifTool leaves no backup copy in the
 * folder.
 */
async function photo(name = 'a.jpg', ...tags: string[]): Promise<string> {
  const file = join(folder, name);
  await sharp({ create: { width: 64, height: 48, channels: 3, background: '#246' } }).toFile(file);
  if (tags.length > 0) await getExifTool().write(file, {}, { writeArgs: [...tags, '-overwrite_original'] });
  return file;
}

/**
 * The wildcard reaches the matching Ref tag too, so that the hemisphere is written along with the
 * number.
 */
const at = (lat: number, lon: number) => [`-GPSLatitude*=${lat}`, `-GPSLongitude*=${lon}`];
const SHOT = '-DateTimeOriginal=2026:07:01 10:00:01';
const TOKYO = at(35.6895, 139.6917);
const PARIS = at(48.8566, 2.3522);
const hintsFile = () => join(folder, 'data.txt');
/**
 * One entry for each chat request. Its length is how the tests count questions, and an empty list
 * proves that the model was not asked.
 */
const prompts = (): string[] => model.chats().map(({ body }) => body.messages[0].content);

/**
 * Once the replies are used up the model answers with an empty text, so a question too many shows
 * as a failure to parse and does not repeat the last reply.
 */
function replyInTurn(...replies: string[]): void {
  model.state.reply = () => replies.shift() ?? '';
}

describe('saving', () => {
  it('writes the texts into index and file, and keeps what the user adds meanwhile', async () => {
    const file = await photo('a.jpg', '-XMP:Rights=Ann Lee', '-Copyright=Ann Lee');
    writeFileSync(hintsFile(), 'category: Nature\n');
    // The edit happens inside the reply, after the run has read the record and before store()
    // reads it again. The result still has Nature from the hints, but the row has a category of
    // the user's by then, so that one wins: withResult() drops the empty category and moves People
    // from category2 up to category.
    model.state.reply = async () => {
      await patchMetadata([file], { modelRelease: true, category2: 'People' });
      return STOCK_REPLY;
    };
    // Both calls meet in one flight, whose key is the path in lower case. They get the very same
    // object for a single question.
    const [result, joined] = await Promise.all([recognizeAndSaveOnce(file), recognizeAndSaveOnce(file)]);
    expect(joined).toBe(result);
    expect(prompts()).toHaveLength(1);
    expect(result.category).toBe('Nature');
    expect(getEditableMetadata(file)).toMatchObject({
      title: 'Golden harbour at sunset',
      modelRelease: true,
      category: 'People',
      category2: '',
      width: 64,
    });
    await fileLocksFree();
    expect(await getExifTool().read(file)).toMatchObject({
      Title: 'Golden harbour at sunset',
      Description: 'Fishing boats rest in a calm harbour under a golden evening sky.',
      Subject: result.keywords,
      Copyright: 'Ann Lee',
    });
  });

  it('leaves a photo that another program has just exported anew the texts that are known of it', async () => {
    addWorkspace(folder);
    invalidateSourceRoots();
    const [file, keywords] = [await photo('a.jpg', SHOT), Array.from({ length: 20 }, (_, at) => `word${at}`)];
    await readMetadata(file);
    await patchMetadata([file], { title: 'Mine', description: 'Two boats wait for the tide', keywords });
    await fileLocksFree();
    rmSync(file);
    queueFileDelete(file);
    await forgetVanished();
    await photo('a.jpg', SHOT);
    queueFileAdd(file);
    // The add is still queued here, and is drained only afterwards: the run itself must follow the
    // change before it reads the photo. No onlyMissing is passed, yet nothing is asked, because a
    // photo that shows no texts at the start is only completed, and title, description and twenty
    // keywords leave nothing to add.
    await recognizeAndSaveOnce(file);
    await drainFileChanges();
    expect(getEditableMetadata(file)).toMatchObject({ title: 'Mine', keywords });
    expect(prompts()).toEqual([]);
    dropPendingFileChanges(() => true);
  });

  it('keeps the texts with which another computer has exported a photo anew', async () => {
    addWorkspace(folder);
    invalidateSourceRoots();
    const file = await photo('a.jpg', SHOT);
    queueFileAdd(file);
    await drainFileChanges();
    // Other measures and another colour make this a different picture under a known name. The
    // index has no texts for it yet, so the run keeps the title and description found in the file
    // and takes only keywords from the model.
    await sharp({ create: { width: 48, height: 64, channels: 3, background: '#642' } }).toFile(file);
    const texts = ['-XMP:Title=Mine', '-XMP:Description=Two boats wait for the tide'];
    await getExifTool().write(file, {}, { writeArgs: [SHOT, ...texts, '-overwrite_original'] });
    await recognizeAndSaveOnce(file);
    expect(getEditableMetadata(file)).toMatchObject({
      title: 'Mine',
      description: 'Two boats wait for the tide',
      keywords: expect.arrayContaining(['harbour']),
    });
  });

  // The number is how many questions are asked. A rename that is known before the first read ends
  // the run without one; a rename during the answer is noticed in store(), after one. In the last
  // case nobody has reported it yet, so the run succeeds, and what it stored must move to 1.jpg
  // with its photo when the report comes.
  it.each([
    ['before it is looked at', 0],
    ['while the model works', 1],
    ['while the model works, which is heard of later', 1],
  ])('gives no photo the texts of the next one, which has got its name %s', async (when, questions) => {
    addWorkspace(folder);
    invalidateSourceRoots();
    const file = await photo('2.jpg');
    await sharp({ create: { width: 48, height: 64, channels: 3, background: '#642' } }).toFile(file);
    const keywords = Array.from({ length: 20 }, (_, at) => `-XMP:Subject=word${at}`);
    const next = await photo('3.jpg', '-XMP:Title=The next one', '-XMP:Description=It is ready', ...keywords);
    for (const path of [file, next]) queueFileAdd(path);
    await drainFileChanges();
    const left = join(folder, '1.jpg');
    // Only 3.jpg is reported as deleted. The name 2.jpg is in use again, so it comes as an add,
    // like 1.jpg.
    const tell = () => {
      queueFileDelete(next);
      for (const path of [left, file]) queueFileAdd(path);
    };
    const isHeardLater = when.endsWith('later');
    // The order matters: 2.jpg must become 1.jpg first, or the second rename would overwrite it.
    const closeGap = () => {
      renameSync(file, left);
      renameSync(next, file);
      if (!isHeardLater) tell();
      return STOCK_REPLY;
    };
    if (questions === 0) closeGap();
    model.state.reply = closeGap;
    const run = recognizeAndSaveOnce(file);
    if (isHeardLater) await run;
    else await expect(run).rejects.toThrow('was renamed');
    expect(prompts()).toHaveLength(questions);
    tell();
    await drainFileChanges();
    const titles = [left, file].map((path) => getEditableMetadata(path)?.title);
    expect(titles).toEqual([isHeardLater ? 'Golden harbour at sunset' : '', 'The next one']);
    dropPendingFileChanges(() => true);
  });

  // With simplePrompt off, the first reply is the description and the later ones answer the
  // extract step. The invented subject must not be used when there is nothing to extract from. In
  // the last row one retry allows two extract answers, and both are valid JSON without any text.
  it.each<[string, Record<string, string>, string[]]>([
    ['a refusal', {}, ['I cannot help with that.']],
    ['an empty description', { simplePrompt: 'false' }, [' ', '{"subject":"Invented"}']],
    [
      'a refusal to describe',
      { simplePrompt: 'false' },
      ["I'm sorry, I can't help.", '{"subject":"Invented"}'],
    ],
    ['JSON without texts', { simplePrompt: 'false', aiExtractRetries: '1' }, ['A boat.', '{}', '42']],
  ])('changes nothing after %s, and can be tried again', async (_, settings, replies) => {
    const file = await photo('a.jpg', '-XMP:Title=Mine');
    await patchMetadata([file], { keywords: ['mine'] });
    await fileLocksFree();
    // The snapshot is taken after the locks are free, as the write of the keywords would otherwise
    // change the bytes later. The hints written next would leave a forced keyword or a prefix
    // behind if a failed answer were still shaped and saved.
    const [bytes, row] = [readFileSync(file), getEditableMetadata(file)];
    writeFileSync(hintsFile(), 'keywords: forced\nprefix: Prefix\n');
    storeSettings(settings);
    const debugLog = { visionResponse: replies[0] };
    replyInTurn(...replies);
    await expect(recognizeAndSaveOnce(file)).rejects.toMatchObject({ code: 'parse-failure', debugLog });
    await fileLocksFree();
    expect(readFileSync(file)).toEqual(bytes);
    expect(getEditableMetadata(file)).toEqual(row);

    // The failed run must not stay in the flight, or this call would share its error. Now the
    // prefix from the same hints does appear.
    storeSettings({ simplePrompt: 'true' });
    replyInTurn(STOCK_REPLY);
    expect((await recognizeAndSaveOnce(file)).title).toBe('Prefix Golden harbour at sunset');
  });

  it('keeps the texts of which half an answer says nothing', async () => {
    const file = await photo('a.jpg', '-XMP:Title=Mine', '-XMP:Description=By hand', '-XMP:Subject=mine');
    // This read brings the texts into the index, so they count as shown and the run may replace
    // them. Without it the title would be kept as one that nobody has seen.
    await readMetadata(file);
    // The first answer has only a title: the description stays, and no keywords found is fewer
    // than the one there. The second has one keyword, which is not fewer than one, so boat
    // replaces mine, while the title now stays.
    replyInTurn('Subject: A boat', 'KEYWORDS: 1:boat');
    await recognizeAndSaveOnce(file);
    const texts = { title: 'A boat', description: 'By hand' };
    expect(getEditableMetadata(file)).toMatchObject({ ...texts, keywords: ['mine'] });
    await recognizeAndSaveOnce(file);
    expect(getEditableMetadata(file)).toMatchObject({ ...texts, keywords: ['boat'] });
  });

  it.each([
    [{ simplePrompt: 'true' }, ['KEYWORDS: see, above']],
    // The split leaves one word of these.
    [{ simplePrompt: 'true' }, ['KEYWORDS: 漁船, 港, 夕焼け, 海, 空']],
    [{ simplePrompt: 'false' }, ['Boats, nets and gulls rest at the sea.', '{"keywords":["see","above"]}']],
  ])('takes a few words for no list of keywords: %j', async (settings, replies) => {
    storeSettings(settings);
    const [file, keywords] = [await photo(), ['pier', 'dusk', 'mast']];
    // Three keywords are needed here. A list is refused when it has fewer than five words and also
    // fewer than the photo has: two against three. In the second row the reply has five, but the
    // split leaves one, and the smaller number counts.
    await patchMetadata([file], { keywords });
    replyInTurn(...replies);
    expect((await recognizeAndSaveOnce(file)).keywords).toEqual(keywords);
    expect(getEditableMetadata(file)?.keywords).toEqual(keywords);
  });

  it('leaves a ready photo its keywords when an answer ends after a few', async () => {
    const [file, keywords] = [await photo(), Array.from({ length: 20 }, (_, at) => `word${at}`)];
    await patchMetadata([file], { keywords });
    // Six words are enough to pass for a list, but they stay below the number that makes a photo
    // ready, which the twenty reach. So the old keywords stay, although the title is replaced.
    replyInTurn('Subject: Boats\nDESCRIPTION: Boats at rest\nKEYWORDS: sea, sky, boat, pier, dusk, mast');
    expect(await recognizeAndSaveOnce(file)).toMatchObject({ title: 'Boats', keywords });
  });

  const MINE = {
    title: 'Mine',
    description: 'Two boats wait for the tide at Hastings',
    keywords: ['Hastings', 'Boats', '1066'],
  };
  const FOUND = { title: 'Golden harbour at sunset', description: expect.stringMatching(/^Fishing boats/) };
  const enough = ['pier', 'dusk', 'mast', 'net', 'gull'];
  // The columns are a label, the texts the user has, the texts expected and the keywords with
  // which the result must begin. Names given by cameras and notes left by programs count as no
  // texts, so the model's replace them.
  it.each<[string, Partial<typeof MINE>, object, string[]]>([
    [
      'own texts',
      MINE,
      { title: 'Mine', description: MINE.description },
      [...MINE.keywords, 'harbour', 'sunset', 'fishing'],
    ],
    ['a list that is long enough', { keywords: enough }, { ...FOUND, keywords: enough }, enough],
    ['one text', { title: 'Mine' }, { ...FOUND, title: 'Mine' }, ['harbour', 'sunset', 'boat']],
    [
      'what cameras and programs write',
      { title: 'IMG_1.jpg', description: 'OLYMPUS DIGITAL CAMERA', keywords: ['Pier'] },
      FOUND,
      ['Pier', 'harbour'],
    ],
    ['a short description alone', { description: 'Processed with Snap' }, FOUND, ['harbour']],
    ['such a one beside keywords', { ...MINE, title: '' }, { ...FOUND, description: MINE.description }, []],
    [
      'texts without Latin letters',
      { title: '港の夕焼け', description: '漁船が静かな港で休んでいる', keywords: ['港', 'Japan', '漁船'] },
      FOUND,
      ['Japan', 'harbour'],
    ],
  ])('adds only what is missing to %s when asked to', async (_, texts, expected, keywords) => {
    // Five is the border between the first two rows: the three keywords of MINE are filled up from
    // the model, while a list of exactly five is long enough and stays as it is.
    storeSettings({ readyMinKeywords: '5' });
    const file = await photo();
    await patchMetadata([file], texts);
    const result = await recognizeAndSaveOnce(file, { onlyMissing: true });
    expect(result).toMatchObject(expected);
    // The user's keywords come first, then the model's. Only the beginning is compared, so an
    // empty list in the table checks nothing here.
    expect(result.keywords.slice(0, keywords.length)).toEqual(keywords);
    expect(getEditableMetadata(file)).toMatchObject({ ...expected, keywords: result.keywords });
  });

  it('leaves what another program has written since the photo was met, in the file too', async () => {
    const file = await photo('a.jpg', '-ImageDescription=OLYMPUS DIGITAL CAMERA');
    const { title, description } = MINE;
    // The record is one step behind after each round: the title is written after the first read
    // and picked up by the second, and the description is written after the last read. The edit of
    // the creator below must therefore not put the old camera text back into the file.
    for (const tags of [[`-Title=${title}`], [`-ImageDescription=${description}`]]) {
      await readMetadata(file);
      await getExifTool().write(file, {}, { writeArgs: [...tags, '-overwrite_original'] });
    }
    // Before anything has read the last of it.
    await patchMetadata([file], { creator: 'Ann' });
    await fileLocksFree();
    await recognizeAndSaveOnce(file, { onlyMissing: true });
    await fileLocksFree();
    const keywords = expect.arrayContaining(['harbour']);
    // Parses the file itself, since a correct row in the index would not show that the file has
    // kept the texts.
    expect(await parseMetadataFromFile(file)).toMatchObject({ title, description, keywords });
  });

  // In both cases the index shows no texts when the run starts, so it only adds what is missing
  // and the title written by ExifTool survives. That run stores the title, so the second run finds
  // it shown and may replace it.
  it.each(['known without texts', 'never read'])(
    'leaves unseen texts of a photo that was %s',
    async (how) => {
      const file = await photo();
      if (how !== 'never read') await readMetadata(file);
      const args = [`-XMP:Title=${MINE.title}`, '-overwrite_original'];
      await getExifTool().write(file, {}, { writeArgs: args });
      expect(await recognizeAndSaveOnce(file)).toMatchObject({ ...FOUND, title: MINE.title });
      expect(getEditableMetadata(file)).toMatchObject({ ...FOUND, title: MINE.title });
      // By now they are shown.
      await recognizeAndSaveOnce(file);
      expect(getEditableMetadata(file)).toMatchObject(FOUND);
    },
  );

  // MINE has three keywords. The first row needs min(3, the model's maximum), the second min(20,
  // 3) = 3, so the photo is complete in both and its own texts come back unchanged.
  it.each<Record<string, string>>([
    { readyMinKeywords: '3' },
    // It has as many keywords as the model may give.
    { readyMinKeywords: '20', aiKeywordsMax: '3' },
  ])('asks nothing for a photo that brings all its texts along: %j', async (settings) => {
    storeSettings(settings);
    const texts = [`-XMP:Title=${MINE.title}`, `-XMP:Description=${MINE.description}`];
    const file = await photo('a.jpg', ...texts, ...MINE.keywords.map((word) => `-XMP:Subject=${word}`));
    expect(await recognizeAndSaveOnce(file, { onlyMissing: true })).toEqual(MINE);
    expect(prompts()).toEqual([]);
  });

  it('puts no bare prefix or filler in the place of such texts', async () => {
    const file = await photo('a.jpg', '-XMP:Title=Mine', '-XMP:Description=By hand', '-XMP:Subject=mine');
    await readMetadata(file);
    setFolderFlag(folder, 'editorial', true);
    writeFileSync(hintsFile(), 'keywords: forced\nprefix: Prefix\n');
    // The forced keyword and the editorial opening would fill the result even where the model said
    // nothing, so store() looks at the bare reply. After the first answer the description and
    // keywords stay. After the second the title stays as it is, and does not get the prefix twice.
    replyInTurn('Subject: A boat', 'DESCRIPTION: Boats at rest');
    const texts = { title: 'Prefix A boat', description: 'By hand', keywords: ['mine'] };
    expect(await recognizeAndSaveOnce(file)).toMatchObject(texts);
    expect(getEditableMetadata(file)).toMatchObject(texts);
    await recognizeAndSaveOnce(file);
    const description = expect.stringMatching(/: Prefix Boats at rest$/);
    expect(getEditableMetadata(file)).toMatchObject({ ...texts, description });
  });

  it('puts a prefix only before a text that is there', async () => {
    setFolderFlag(folder, 'editorial', true);
    writeFileSync(hintsFile(), 'prefix: Prefix\n');
    replyInTurn('Subject: A boat', 'DESCRIPTION: Boats at rest');
    // Neither photo has texts of its own, so what the model leaves out must stay empty, without
    // prefix or opening. The runs follow one another because the replies are handed out in turn.
    const [untold, untitled] = [await photo('a.jpg'), await photo('b.jpg')];
    await recognizeAndSaveOnce(untold);
    expect(getEditableMetadata(untold)).toMatchObject({ title: 'Prefix A boat', description: '' });
    await recognizeAndSaveOnce(untitled);
    const description = expect.stringMatching(/: Prefix Boats at rest$/);
    expect(getEditableMetadata(untitled)).toMatchObject({ title: '', description });
  });

  // The title is what the user writes after the stop, the description what the late answer may
  // still add. Beside Mine the missing description is filled in. A title without Latin letters
  // ends the late run instead, so the description stays empty.
  it.each([
    ['Mine', FOUND.description],
    ['黃昏的港口', ''],
  ])(
    'ends at a stop while a drive is silent, and later adds what is missing, for one answer: %s',
    async (title, description) => {
      const file = await photo();
      await patchMetadata([file], { title: 'Old' });
      // Its write looks at files, too, and would meet the silence in the place of the answer.
      await fileLocksFree();
      let wake = () => {};
      const silence = new Promise<void>((resolve) => {
        wake = resolve;
      });
      const isAsked = new Promise<void>((resolve) => {
        model.state.fault = () => {
          // Set only once the model has the question, so that the next call of stat hangs, when
          // the answer is about to be stored. The fault itself returns undefined, which lets the
          // model answer as usual.
          vi.mocked(stat).mockImplementationOnce(async (path) => {
            resolve();
            await silence;
            return statSync(path);
          });
          return undefined;
        };
      });
      const stop = new AbortController();
      const stopped = recognizeAndSaveOnce(file, { signal: stop.signal });
      await isAsked;
      // The caller gets its abort after the few seconds that LAST_TEXTS_MS allows, but the run
      // stays in the flight and waits for the drive.
      stop.abort();
      await expect(stopped).rejects.toThrow('aborted');

      await patchMetadata([file], { title });
      // Joins the run that still waits, hence the single question. It has no signal of its own,
      // but the run keeps the stop of the first caller.
      const joined = recognizeAndSaveOnce(file);
      wake();
      // In the second case the run ends with an abort, so the error is dropped here and the index
      // is what counts.
      await joined.catch(() => {});
      expect(getEditableMetadata(file)).toMatchObject({ title, description });
      expect(prompts()).toHaveLength(1);
    },
  );

  it('stores nothing after a stop, while the folder moves, or when the file has gone', async () => {
    const file = await photo();
    const stop = new AbortController();
    // A request that hangs is never answered, so only the stop can end the run.
    model.state.fault = () => {
      stop.abort();
      return 'hang';
    };
    await expect(recognizeAndSaveOnce(file, { signal: stop.signal })).rejects.toThrow('aborted');
    // The folder is held while the answer is on its way, and store() refuses. The void makes the
    // hook return undefined, so that the model does answer.
    model.state.fault = () => void holdKey(pathKey(folder));
    await expect(recognizeAndSaveOnce(file)).rejects.toThrow('is being moved');
    // Without the release the next run would fail for the same reason, and the missing file would
    // go untested.
    releaseKey(pathKey(folder));
    model.state.fault = () => void rmSync(file);
    await expect(recognizeAndSaveOnce(file)).rejects.toThrow('a.jpg');
    expect(getEditableMetadata(file)?.title ?? '').toBe('');
  });

  it('describes a BMP, which holds no texts, into the index', async () => {
    const file = join(folder, 'scan.bmp');
    await spawnPromise(FFMPEG_BIN, ['-f', 'lavfi', '-i', 'testsrc=s=64x48', '-frames:v', '1', file]);
    await recognizeAndSaveOnce(file);
    expect(getEditableMetadata(file)?.title).toBe('Golden harbour at sunset');
  });

  it('describes a clip with its speed at the endpoint given, and leaves the file alone', async () => {
    const file = join(folder, 'clip.mp4');
    await spawnPromise(FFMPEG_BIN, ['-f', 'lavfi', '-i', 'testsrc=s=160x90:d=1', file]);
    // Taken before the speed is set, so the comparison at the end covers both the speed and the
    // recognized texts.
    const bytes = readFileSync(file);
    await setShotSpeed([file], 'Slow Motion');
    // The stored endpoint is not that of the model server, so a prompt can only arrive there
    // through the override.
    storeSettings({ ollamaUrl: 'http://127.0.0.1:9' });
    await recognizeAndSaveOnce(file, { endpointOverride: model.url });
    await fileLocksFree();
    expect(prompts()[0]).toMatch(/^Hints for video:\nVideo type: slow motion\n\nDescribe this video\./);
    expect(getEditableMetadata(file)?.title).toBe('Golden harbour at sunset');
    expect(readFileSync(file)).toEqual(bytes);

    // The clip is now plain text under the same name. With no frame to show, the error has a code
    // of its own, other than parse-failure.
    writeFileSync(file, 'no video');
    await expect(recognizeAndSaveOnce(file)).rejects.toMatchObject({ code: 'no-frames' });
  });
});

describe('hints', () => {
  // The forced keywords come first: the plural is dropped as a duplicate, the full-width comma
  // separates too, and golden retriever is split. That makes four, and dog and running bring the
  // list to the minimum of six. The description is cut to two words, not counting Aerial, yet
  // running lies beyond the cut, so the list is filled up from the whole of it.
  it('sends only what is meant for the model, and shapes the result in the right order', async () => {
    const hints =
      'Keywords: Sunset, sunsets，İzmir Bay\ncategory2: Nature\ntitle-prefix: Old\nprefix: Desc: Aerial\n';
    writeFileSync(hintsFile(), `${hints}gps-enabled: false\ngps-location: Stale\ngps-keywords: stale\n`);
    storeSettings({ aiKeywordsMin: '6', aiDescriptionWords: '2' });
    model.state.reply =
      'Subject: Dog\nDESCRIPTION: The dog, running fast\nKEYWORDS: golden retriever, sunset';
    const file = await photo('a.jpg', ...TOKYO);
    expect(await recognizeAndSaveOnce(file)).toMatchObject({
      title: 'Old Dog',
      description: 'Aerial The dog',
      keywords: ['sunset', 'izmir bay', 'golden', 'retriever', 'dog', 'running'],
      category: 'Nature',
    });
    // The blank line right after the prefix proves that category2, title-prefix and the gps lines
    // are not sent, and neither is the photo's position, as gps-enabled is false.
    expect(prompts()[0]).toMatch(
      /^Hints for image:\nkeywords: Sunset, sunsets，İzmir Bay\nprefix: Desc: Aerial\n\n/,
    );

    const another = await photo('b.jpg');
    // An empty override is not the same as none: it takes the place of the folder's keywords, so
    // the list begins with the model's own.
    expect((await recognizeAndSaveOnce(another, { keywordsOverride: '' })).keywords[0]).toBe('golden');
    expect(prompts()[1]).not.toContain('Sunset');
  });

  // The two runs have different paths and so do not share a flight, but they share one data.txt.
  // Each description must name its own country, and the file must end up with exactly one pair of
  // gps lines.
  it('gives each editorial photo its own place, also side by side', async () => {
    setFolderFlag(folder, 'editorial', true);
    const date = '-DateTimeOriginal=2025:02:13 12:00:00';
    const files = [await photo('a.jpg', date, ...TOKYO), await photo('b.jpg', date, ...PARIS)];
    const [a, b] = await Promise.all(files.map((file) => recognizeAndSaveOnce(file)));
    expect(a?.description).toMatch(/^Feb 13 2025 - [^:]*Japan: Fishing/);
    expect(b?.description).toMatch(/^Feb 13 2025 - [^:]*France: Fishing/);
    expect(readFileSync(hintsFile(), 'utf8')).toMatch(/^gps-keywords: .+\ngps-location: .+\n$/);
  });

  // The rows show what goes first: a location written by hand beats gps-location, and coordinates
  // are turned into a place. With detection off, neither the gps hint nor the photo's position
  // counts, and the default country is used. With nothing given it is Hong Kong.
  it.each<[string, Record<string, string>, string, string[]?]>([
    ['location: Home\ngps-location: There', {}, 'Home'],
    ['gps-coords: 48.8566, 2.3522', {}, 'France'],
    ['gps-location: There', { gpsDetectionEnabled: 'false', defaultCountry: 'Chile' }, 'Chile', TOKYO],
    ['', {}, 'Hong Kong'],
  ])('opens an editorial description for %j', async (hints, settings, place, position = []) => {
    setFolderFlag(folder, 'editorial', true);
    storeSettings({ ...settings, editorialDateFormat: 'YYYY-MM-DD' });
    writeFileSync(hintsFile(), `${hints}\nshoot-date: 2020-05-06\nshoot-date-auto: false\n`);
    expect((await recognizeAndSaveOnce(await photo('a.jpg', ...position))).description).toMatch(
      new RegExp(`^2020-05-06 - [^:]*${place}: `),
    );
  });

  // UTF-16 is marked by its first character. Latin-1 has no mark, and its single byte for ü is not
  // valid UTF-8. The carriage return must not end up in the title either.
  it.each<[BufferEncoding, string]>([
    ['utf16le', '\ufeff'],
    ['latin1', ''],
  ])('reads hints that an editor saved as %s', async (encoding, mark) => {
    writeFileSync(hintsFile(), `${mark}prefix: Zürich\r\n`, encoding);
    expect((await recognizeAndSaveOnce(await photo())).title).toBe('Zürich Golden harbour at sunset');
  });

  it('does not let a stop wait for the service of places', async () => {
    // Look-ups of places now go to the model server as well, so its hook can stop the run at the
    // first of them and its list of requests counts them.
    vi.stubEnv('CVO_NOMINATIM_URL', model.url);
    onTestFinished(() => void vi.unstubAllEnvs());
    const stop = new AbortController();
    model.state.fault = () => {
      stop.abort();
      return 'hang';
    };
    const file = await photo('a.jpg', ...TOKYO);
    await expect(recognizeAndSaveOnce(file, { signal: stop.signal })).rejects.toThrow('aborted');
    // Had it waited for the first look-up to run out of time, the second would have followed.
    expect(model.requests).toHaveLength(1);
  });

  it('goes on with the place when the hints cannot be read, and leaves them as they are', async () => {
    // A link to itself cannot be read, but could be replaced.
    symlinkSync('data.txt', hintsFile());
    // The place comes from the photo, so unreadable hints must not keep it from the prompt. The
    // link must still be there afterwards, as replacing it would destroy hints that might only be
    // unreadable for now.
    await recognizeAndSaveOnce(await photo('a.jpg', ...TOKYO));
    expect(prompts()[0]).toMatch(/\nlocation: .*Japan\n/);
    expect(readlinkSync(hintsFile())).toBe('data.txt');
  });
});

describe('vision, then extract', () => {
  const EXTRACTED = '{"subject":"Harbour","description":"Calm.","keywords":["sea"],"Category":["nature"]}';

  it('asks again for JSON, tops the keywords up and fills in the category', async () => {
    storeSettings({ simplePrompt: 'false' });
    // The description comes first, then a failed and a good extract answer. The category takes two
    // more questions, which makes five prompts. The keyword boat is found only in the description,
    // calm only in the extracted one.
    replyInTurn('There are boats on the sea.', 'Sorry', EXTRACTED, 'Sorry', '{"Category":["Nature","Arts"]}');
    const file = await photo();
    expect(await recognizeAndSaveOnce(file)).toMatchObject({
      keywords: ['sea', 'boat', 'calm'],
      debugLog: { extractRetries: ['Sorry'], extractResponse: EXTRACTED },
    });
    expect(getEditableMetadata(file)).toMatchObject({ category: 'Nature', category2: 'Arts' });
    expect(prompts()).toHaveLength(5);
  });

  it('asks Ollama again whose thoughts have left no room for the JSON', async () => {
    storeSettings({ simplePrompt: 'false', aiExtractRetries: '1', aiFillRetries: '0' });
    let thoughts = 1;
    model.state.reply = ({ body }) => (body.messages[0].images ? 'There are boats on the sea.' : EXTRACTED);
    // Requests with an image pass without being counted. With thoughts at 1, the first extract
    // answer is empty and the second arrives. With 2, the question and its single retry are both
    // used up, and the run fails.
    model.state.fault = ({ body }) =>
      body.messages?.[0].images || thoughts-- <= 0
        ? undefined
        : { status: 200, body: { message: { content: '' }, done_reason: 'length' } };
    expect((await recognizeAndSaveOnce(await photo())).title).toBe('Harbour');
    thoughts = 2;
    await expect(recognizeAndSaveOnce(await photo())).rejects.toThrow('used its whole output allowance');
  });

  it('takes a long description that begins with what the model cannot tell', async () => {
    storeSettings({ simplePrompt: 'false', aiFillRetries: '0' });
    // A short refusal ends a run, but this one goes on to describe the scene at length, so its
    // opening words must not count as a refusal.
    replyInTurn(`I can't identify the people. ${'They rest at the calm sea. '.repeat(20)}`, EXTRACTED);
    expect((await recognizeAndSaveOnce(await photo())).title).toBe('Harbour');
  });

  // An answer that is no JSON is asked for again, but an error of the server is not: one question
  // for the description and one for the extract make two. The error still carries the description.
  it('does not repeat a request that failed', async () => {
    storeSettings({ extractSeparateModel: 'true', extractOllamaUrl: model.url, extractOllamaModel: 'gone' });
    await expect(recognizeAndSaveOnce(await photo())).rejects.toMatchObject({
      message: expect.stringContaining("model 'gone' not found"),
      debugLog: { visionResponse: STOCK_REPLY },
    });
    expect(prompts()).toHaveLength(2);
  });

  it('starts the pinned Ollama when only the extract step uses it', async () => {
    mkdirSync(pinnedOllamaDir(), { recursive: true });
    // The script only leaves a file beside itself, as proof that it was started. It never serves
    // anything, so the run has to be stopped by hand.
    writeFileSync(pinnedOllamaBinaryPath(), '#!/bin/sh\ntouch "$0.started"\n', { mode: 0o755 });
    storeSettings({ aiProvider: 'api', aiApiUrl: model.apiUrl });
    storeSettings({ extractSeparateModel: 'true', ollamaRuntimeSource: 'pinned' });
    const stop = new AbortController();
    // The catch is attached at once, so that a rejection during the wait below is not left
    // unhandled.
    const outcome = recognizeAndSaveOnce(await photo(), { signal: stop.signal }).catch(String);
    // Reading throws until the file exists, which makes waitFor try again.
    await vi.waitFor(() => readFileSync(`${pinnedOllamaBinaryPath()}.started`), 60_000);
    stop.abort();
    await outcome;
  });

  // The description step does not use llama.cpp here, so the error shows that the runtime of the
  // extract step is checked too.
  it('sees to llama.cpp when only the extract step uses it', async () => {
    storeSettings({ extractSeparateModel: 'true', extractProvider: 'llamacpp' });
    await expect(recognizeAndSaveOnce(await photo())).rejects.toThrow('runtime is not downloaded yet');
  });
});
