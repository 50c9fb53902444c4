import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { basename } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import type { BatchProgress } from '../../common/ai/batch';
import type { PullFrame } from '../../common/ai/ollama';
import type { WatchEvent } from '../../common/ai/watch';
import type { ProcessingQueueTask } from '../../common/jobs/queue';
import { recognizeBatch } from '../../server/ai/batch/loops';
import { awaitConsent, getActiveBatchId, isBatchActive } from '../../server/ai/core/batch-state';
import { recognizeAndSaveOnce } from '../../server/ai/recognition/save';
import { fileLocksFree, withFileLock } from '../../server/lib/turns/file-lock';
import {
  createJob,
  getActiveJobs,
  getStepsForJob,
  subscribeToStepEvents,
} from '../../server/services/job-coordinator';
import { queueFileAdd, queueFileDelete } from '../../server/services/library/watch/file-changes';
import { getExifTool } from '../../server/services/media/exiftool-client';
import { readMetadataGroup } from '../../server/services/metadata/embedded/embedded-import';
import { patchMetadata } from '../../server/services/metadata/metadata-edits';
import { isHeld } from '../../server/services/sources/index-gate';
import { listTasks } from '../../server/services/status-controller';
import { addTask, claimTask, getTask } from '../../server/services/status-controller/queue/processing-queue';
import { getProcessingStateForFiles } from '../../server/services/status-controller/queue/processing-state';
import { getDb } from '../../server/services/storage/database';
import { getSetting } from '../../server/services/storage/settings';
import { storeSettings } from '../memory-database';
import { type ModelFault, type ModelServer, startModelServer } from '../stand-ins/models/model-server';
import {
  at,
  call,
  get,
  JSON_HEADERS,
  library,
  makeFolder,
  otherDrive,
  post,
  read,
  runLibraryServer,
  titleOf,
} from './running-library';

vi.mock('../../server/lib/waits', async (original) => {
  const waits = await original<typeof import('../../server/lib/waits')>();
  // The cool-down before a file is tried again, and the pause that an AI service asks for.
  const isPause = (ms: number) => ms === 3000 || ms === 20_000;
  return { ...waits, sleep: (ms: number, signal?: AbortSignal) => waits.sleep(isPause(ms) ? 0 : ms, signal) };
});

const TITLE = 'Golden harbour at sunset';
const PHOTO = await sharp({ create: { width: 60, height: 40, channels: 3, background: 'teal' } })
  .jpeg()
  .toBuffer();
/** No two are alike, or what is stored about one would follow to another, also to that of a later test. */
const newPhoto = () => Buffer.concat([PHOTO, Buffer.from(randomUUID())]);
const eventually = <T>(look: () => T) => expect.poll(look);

let model: ModelServer;

runLibraryServer();

beforeEach(async () => {
  model = await startModelServer();
  const ollama = {
    ollamaUrl: model.url,
    extractOllamaUrl: model.url,
    ollamaModel: model.state.models[0]!,
  };
  storeSettings({ aiProvider: 'openai', aiApiUrl: model.apiUrl, ...ollama, watchFolders: '[]' });
});

afterEach(async () => {
  await post('/api/ai/batch/stop', {});
  await eventually(isBatchActive).toBe(false);
  // The texts go into the files in the background, and the folder is removed next.
  await fileLocksFree();
  await model.close();
});

function photos(...names: string[]): string[] {
  for (const name of names) writeFileSync(at(name), newPhoto());
  return names.map((name) => at(name));
}

/** `frames` grows while the stream is open. */
async function follow<Frame>(path: string, body?: object) {
  const client = new AbortController();
  const request = body && { method: 'POST', headers: JSON_HEADERS, body: JSON.stringify(body) };
  const answer = await call(path, { ...request, signal: client.signal });
  const frames: Frame[] = [];
  async function collect() {
    let text = '';
    for await (const piece of answer.body!.pipeThrough(new TextDecoderStream())) {
      const parts = (text + piece).split('\n\n');
      text = parts.pop()!;
      for (const part of parts) if (part.startsWith('data: ')) frames.push(JSON.parse(part.slice(6)));
    }
  }
  const all = collect().then(
    () => frames,
    () => frames,
  );
  return { frames, all, leave: () => client.abort() };
}

type QueueAnswer = { task: ProcessingQueueTask };

const startBatch = (paths: string[]) => follow<BatchProgress>('/api/ai/batch', { paths });
const runBatch = async (paths: string[]) => (await startBatch(paths)).all;
const story = (frames: BatchProgress[]) =>
  frames.map(
    ({ status, currentFile, completedFiles }) => `${status} ${basename(currentFile)} ${completedFiles}`,
  );
const titleInFile = async (path: string) => (await getExifTool().read(path)).Title;
const outcomes = (jobId: string) =>
  getStepsForJob(jobId).map(({ type, status, error }) => [type, status, error].filter(Boolean).join(' '));

/** The first question to the model meets the first fault, and so on. */
function failChats(...faults: (ModelFault | undefined)[]): void {
  model.state.fault = ({ path }) => (path.includes('/chat') ? faults.shift() : undefined);
}

const pulledDrive = {
  lose: () => void (existsSync(library) && renameSync(library, `${library}-away`)),
  restore: () => renameSync(`${library}-away`, library),
};

/** The place of one that was mounted by hand stays. */
const lostShare = {
  lose(): undefined {
    if (existsSync(`${library}-away`)) return;
    pulledDrive.lose();
    mkdirSync(library);
  },
  restore() {
    rmSync(library, { recursive: true, force: true });
    pulledDrive.restore();
  },
};

describe('a batch', () => {
  test('writes the texts into the files, skips one that is gone, and lets Ollama free its memory', async () => {
    storeSettings({ aiProvider: 'ollama' });
    const [a, gone, c] = photos('a.jpg', 'gone.jpg', 'c.jpg') as [string, string, string];
    rmSync(gone);
    const frames = await runBatch([a, gone, c]);
    expect(story(frames)).toEqual([
      ...['processing a.jpg 0', 'completed a.jpg 1', 'processing gone.jpg 1', 'error gone.jpg 2'],
      ...['processing c.jpg 2', 'completed c.jpg 3', 'batch_done  3'],
    ]);
    expect(frames[1]).toMatchObject({ result: { title: TITLE }, metadataComplete: expect.any(Boolean) });
    for (const path of [a, c]) await eventually(() => titleInFile(path)).toBe(TITLE);
    expect(await (await follow('/api/ai/batch/events')).all).toEqual(frames);
    await eventually(() => model.requests.at(-1)?.body).toMatchObject({ keep_alive: 0 });
  });

  test('calls a file without a picture damaged', async () => {
    const contents = { 'notes.jpg': 'Buy milk', 'empty.jpg': '', 'bare.jpg': Buffer.from('ffd8ffd9', 'hex') };
    for (const [name, content] of Object.entries(contents)) writeFileSync(at(name), content);
    const frames = await runBatch(Object.keys(contents).map((name) => at(name)));
    const codes = frames.flatMap(({ status, code }) => (status === 'error' ? code : []));
    expect(codes).toEqual(['corrupt-media', 'corrupt-media', 'corrupt-media']);
  });

  test('with a model that hangs: outlives its page, refuses a second, and ends at Stop with the file untouched', async () => {
    const paths = photos('a.jpg', 'b.jpg', 'c.jpg');
    const before = readFileSync(paths[1]!);
    failChats(undefined, 'hang');
    const first = await startBatch(paths);
    await eventually(() => model.chats().length).toBe(2);
    first.leave();
    const late = await follow<BatchProgress>('/api/ai/batch/events');
    expect(await read(call('/api/ai/batch/status'))).toEqual([
      200,
      { running: true, stopping: false, totalFiles: 3, completedFiles: 1, pendingPaths: [paths[2]] },
    ]);
    expect(await post('/api/ai/batch', {})).toEqual([409, { error: 'Batch already running' }]);

    expect(await post('/api/ai/batch/stop', {})).toEqual([200, { success: true }]);
    expect(story(await late.all).slice(1)).toEqual([
      'completed a.jpg 1',
      'processing b.jpg 1',
      'batch_done  1',
    ]);
    expect(readFileSync(paths[1]!)).toEqual(before);
    expect(await read(call('/api/ai/batch/status'))).toEqual([200, { running: false }]);
  });

  const down = { status: 500 };
  const refused = { status: 400 };
  test.each([
    [
      'one photo that always fails',
      [undefined, down, down, undefined, undefined, down, down],
      ['completed a.jpg 1', 'completed c.jpg 2', 'completed d.jpg 3', 'error b.jpg 4'],
    ],
    [
      'three neighbours that always fail',
      [down, down, down, down, undefined, ...Array(8).fill(down)],
      ['completed d.jpg 1', 'error a.jpg 2', 'error b.jpg 3', 'error c.jpg 4'],
    ],
    [
      'a server that is loading its model',
      [down, down, down, down],
      ['completed d.jpg 1', 'completed a.jpg 2', 'completed b.jpg 3', 'completed c.jpg 4'],
    ],
  ])('is not held up by %s', async (_, faults, told) => {
    failChats(...faults);
    const frames = await runBatch(photos('a.jpg', 'b.jpg', 'c.jpg', 'd.jpg'));
    expect(story(frames).filter((line) => !line.startsWith('processing'))).toEqual([
      ...told,
      'batch_done  4',
    ]);
    expect(model.chats().length).toBeGreaterThanOrEqual(faults.length);
  });

  test('describes a photo that has the batch to itself while the model is loading', async () => {
    failChats(down, down, down);
    expect(story(await runBatch(photos('a.jpg'))).at(-2)).toBe('completed a.jpg 1');
  });

  test('gives up at the fifth failure of the server in a row, which a refused photo does not reset', async () => {
    failChats(undefined, down, down, refused, down, down, down);
    const files = photos('a.jpg', 'b.jpg', 'c.jpg', 'd.jpg', 'e.jpg', 'f.jpg');
    const card = addTask({ type: 'ai', folder: library, files }).id;
    claimTask(card);
    const frames = await runBatch(files);
    expect(listTasks(({ id }) => id === card)).toMatchObject([{ status: 'error' }]);
    expect(story(frames).filter((line) => !line.startsWith('processing'))).toEqual([
      ...['completed a.jpg 1', 'error c.jpg 2', 'error f.jpg 3', 'batch_aborted  3', 'batch_done  3'],
    ]);
    expect(model.chats()).toHaveLength(7);
  });

  const aboutKey = { error: { message: 'Your API key was revoked.' } };
  const aboutPicture = { error: { message: 'This image was flagged.' } };
  test.each([
    ['a refused key', [{ status: 401 }], ['error a.jpg 0', 'batch_aborted  0'], 1],
    ['an account without money', [{ status: 402 }], ['error a.jpg 0', 'batch_aborted  0'], 1],
    ['a revoked key', [{ status: 403, body: aboutKey }], ['error a.jpg 0', 'batch_aborted  0'], 1],
    ['one refused picture', [{ status: 403, body: aboutPicture }], ['error a.jpg 1', 'completed b.jpg 2'], 2],
    ['three requests to wait', Array(3).fill({ status: 429 }), ['completed a.jpg 1', 'completed b.jpg 2'], 5],
    ['a used-up limit', Array(4).fill({ status: 429 }), ['error a.jpg 0', 'batch_aborted  0'], 4],
    ['an overloaded service', Array(5).fill({ status: 503 }), ['completed b.jpg 1', 'completed a.jpg 2'], 7],
  ])('at %s goes on only where that can help', async (_, faults, told, chats) => {
    failChats(...faults);
    const frames = await runBatch(photos('a.jpg', 'b.jpg'));
    expect(story(frames).filter((line) => !/^(processing|batch_done)/.test(line))).toEqual(told);
    expect(model.chats()).toHaveLength(chats);
  });

  const fullIndex = {
    lose: () => void getDb().pragma('query_only = ON'),
    restore: () => void getDb().pragma('query_only = OFF'),
  };
  test.each([
    [1, 'the index takes nothing', fullIndex, 'attempt to write a readonly database'],
    [2, 'the index takes nothing', fullIndex, 'attempt to write a readonly database'],
    [1, 'the drive is away', pulledDrive, /^Source folder unavailable: /],
    [2, 'the drive is away', pulledDrive, /^Source folder unavailable: /],
    [1, 'a share has left its empty place', lostShare, /^Source folder unavailable: /],
  ])(
    'on %i server(s) asks nothing more once no text can be stored: %s',
    async (count, _, storage, reason) => {
      const second = await startModelServer();
      onTestFinished(second.close);
      const servers = [model, second].slice(0, count);
      storeSettings({ aiApiUrl: servers.map(({ apiUrl }) => apiUrl).join(';') });
      const files = photos('a.jpg', 'b.jpg', 'c.jpg', 'd.jpg');
      await readMetadataGroup(files);
      onTestFinished(storage.restore);
      for (const { state } of servers) state.fault = storage.lose;
      const frames = await runBatch(files);
      expect(frames.flatMap(({ error }) => error ?? [])).toEqual([expect.stringMatching(reason)]);
      expect(servers.flatMap((server) => server.chats()).length).toBeLessThanOrEqual(count);
    },
  );

  test('goes on elsewhere after another program has deleted the last photo of a workspace', async () => {
    const [deleted, other] = [...photos('a.jpg'), `${otherDrive}/b.jpg`] as [string, string];
    writeFileSync(other, newPhoto());
    model.state.fault = () => {
      rmSync(deleted, { force: true });
      queueFileDelete(deleted);
      return undefined;
    };
    await runBatch([deleted, other]);
    expect(titleOf(other)).toBe(TITLE);
  });

  test('describes a photo though it has shared a run that was stopped', async () => {
    const [photo] = photos('a.jpg') as [string];
    const stop = new AbortController();
    const stopped = recognizeAndSaveOnce(photo, { signal: stop.signal });
    const described = recognizeBatch([photo], () => {}, new AbortController().signal);
    stop.abort();
    await expect(stopped).rejects.toThrow('aborted');
    await described;
    expect(titleOf(photo)).toBe(TITLE);
  });

  test('over several servers, only the one that refuses the key drops out', async () => {
    const strict = await startModelServer({ apiKey: 'another' });
    onTestFinished(strict.close);
    storeSettings({ aiApiUrl: `${strict.apiUrl};${model.apiUrl}` });
    expect(story(await runBatch(photos('a.jpg', 'b.jpg', 'c.jpg'))).at(-1)).toBe('batch_done  3');
    expect(strict.chats()).toHaveLength(1);
  });

  test('over several servers, none is taken for dead because of what its model says', async () => {
    const second = await startModelServer();
    onTestFinished(second.close);
    storeSettings({ aiApiUrl: `${model.apiUrl};${second.apiUrl}` });
    model.state.reply = second.state.reply = "I'm sorry, I can't describe a social network.";
    const errors = (await runBatch(photos('a.jpg', 'b.jpg', 'c.jpg'))).flatMap(({ error }) => error ?? []);
    expect(errors.sort()).toEqual(['a', 'b', 'c'].map((name) => `All AI endpoints failed for ${name}.jpg`));
  });

  test("lets a page's submission take only what it has described, before any page can claim it", async () => {
    const files = photos('a.jpg', 'b.jpg');
    const add = async (type: string, of: string[]) =>
      ((await post('/api/processing/queue', { type, folder: library, files: of }))[1] as QueueAnswer).task.id;
    const claim = async (id: string) => (await post(`/api/processing/queue/${id}/claim`, {}))[0];
    const ai = await add('ai', files);
    const [both, second] = [await add('getty', files), await add('adobe', files.slice(1))];
    await claim(ai);
    expect(await claim(both)).toBe(409);
    failChats(undefined, { status: 401 });
    await runBatch(files);
    expect(getTask(both)).toMatchObject({
      status: 'queued',
      files: [files[0]],
      leftBehind: { files: [files[1]] },
    });
    expect(getTask(second)).toMatchObject({
      status: 'error',
      error: 'dependency failed',
      leftBehind: { reason: expect.stringContaining('401') },
    });
    expect([await claim(both), await claim(second)]).toEqual([200, 409]);
  });

  test('over several servers, a dead one leaves the rotation and a missing file blames none', async () => {
    const dead = await startModelServer({ fault: () => 'drop' });
    storeSettings({ aiApiUrl: `${dead.apiUrl};${model.apiUrl}` });
    const missing = ['1.jpg', '2.jpg'].map((name) => at('network cables', name));
    const frames = await runBatch([...missing, ...photos('a.jpg', 'b.jpg', 'c.jpg', 'd.jpg')]);
    const errors = frames.flatMap(({ error }) => error ?? []);
    expect(errors.sort()).toEqual(['All AI endpoints failed for 1.jpg', 'All AI endpoints failed for 2.jpg']);
    expect(frames.find(({ error }) => error)).toMatchObject({
      code: 'unknown',
      detail: expect.stringContaining('no such file'),
    });
    expect(story(frames).at(-1)).toBe('batch_done  4');
    expect(dead.chats()).toHaveLength(1);

    model.state.fault = () => 'drop';
    expect((await runBatch(photos('e.jpg', 'f.jpg', 'g.jpg'))).slice(-2)).toMatchObject([
      { status: 'error', currentFile: '', error: 'All AI endpoints are unreachable' },
      { status: 'batch_done', completedFiles: 0 },
    ]);
    await dead.close();
  });

  test('takes the answer to its question once, and only under its own id', async () => {
    failChats('hang');
    await startBatch(photos('a.jpg'));
    const asked = awaitConsent(1);
    const answer = async (batchId: unknown) =>
      (await post('/api/ai/ollama/consent', { batchId, choice: 'always' }))[0];
    const id = getActiveBatchId();
    expect([await answer('batch-1-earlier'), await answer(id), await answer(id)]).toEqual([410, 200, 410]);
    expect([await asked, getSetting('auto_manage_ollama')]).toEqual(['always', 'true']);
    storeSettings({ auto_manage_ollama: 'false' });
  });
});

describe('a job', () => {
  test('adds what is missing, as a batch does only when it is asked to', async () => {
    const files = photos('a.jpg', 'b.jpg', 'c.jpg') as [string, string, string];
    await patchMetadata(files, { title: 'Mine' });
    await runBatch(files.slice(0, 1));
    await (await follow('/api/ai/batch', { paths: files.slice(1, 2), onlyMissing: true })).all;
    const { id } = createJob({ intent: 'ai-only', folder: library, files: files.slice(2) });
    await eventually(() => outcomes(id)).toEqual(['ai done']);
    expect(files.map(titleOf)).toEqual([TITLE, 'Mine', 'Mine']);
  });

  test('describes as pages have asked, before it or after', async () => {
    const files = photos('a.jpg', 'b.jpg', 'c.jpg') as [string, string, string];
    await patchMetadata(files, { title: 'Mine' });
    const ask = (file: string, options = {}) =>
      addTask({ type: 'ai', folder: library, files: [file], options });
    const { reply } = model.state;
    model.state.reply = () => {
      if (titleOf(files[0]) === 'Mine') ask(files[1], { keywordsOverride: 'lighthouse' });
      return reply as string;
    };
    ask(files[0]);
    const { id } = createJob({ intent: 'ai-only', folder: library, files });
    await eventually(() => outcomes(id)).toEqual(['ai done']);
    expect(files.map(titleOf)).toEqual([TITLE, TITLE, 'Mine']);
    const told = model.chats().filter(({ body }) => JSON.stringify(body).includes('lighthouse'));
    expect(told.length).toBeGreaterThan(0);
    expect(listTasks(({ stepId, folder }) => !stepId && folder === library)).toEqual([]);
  });

  test("waits for the page's own batch, then describes its files", async () => {
    const [a, b] = photos('a.jpg', 'b.jpg') as [string, string];
    failChats('hang');
    await startBatch([a]);
    await eventually(() => model.chats().length).toBe(1);
    await post('/api/jobs', { intent: 'ai-only', folder: library, files: ['b.jpg'] });
    const { id } = getActiveJobs()[0]!;
    expect(outcomes(id)).toEqual(['ai queued']);
    await post('/api/ai/batch/stop', {});
    await eventually(() => outcomes(id)).toEqual(['ai done']);
    await eventually(() => titleInFile(b)).toBe(TITLE);
  });

  test('lets the batch begin that a page has claimed, and goes on when nothing comes of it', async () => {
    photos('a.jpg');
    const card = addTask({ type: 'ai', folder: library, files: ['b.jpg'] }).id;
    claimTask(card);
    const { id } = createJob({ intent: 'ai-only', folder: library, files: ['a.jpg'] });
    expect(outcomes(id)).toEqual(['ai queued']);
    const body = JSON.stringify({ status: 'error' });
    await call(`/api/processing/queue/${card}`, { method: 'PATCH', headers: JSON_HEADERS, body });
    await eventually(() => outcomes(id)).toEqual(['ai done']);
  });

  test.each([
    ['stopped', 'hang', 'openai', /^ai stopped$/],
    ['given up', { status: 500 }, 'openai', /^ai error \S/],
    ['refused', undefined, 'llamacpp', /^ai error Pre-flight failed: llamacpp-not-provisioned$/],
    [
      'refused for want of a model',
      { status: 200, body: { models: [] } },
      'ollama',
      /^ai error Pre-flight failed: model-missing qwen\S+$/,
    ],
  ] as const)('submits nothing behind a batch that was %s', async (_, fault, aiProvider, outcome) => {
    storeSettings({ aiProvider });
    model.state.fault = () => fault;
    const { id } = createJob({
      intent: 'tavik-submit',
      agency: 'adobe',
      folder: library,
      files: photos('a.jpg'),
    });
    if (fault === 'hang') await post('/api/ai/batch/stop', {});
    await eventually(() => outcomes(id)).toEqual([
      expect.stringMatching(outcome),
      expect.stringMatching(/^adobe error dependency failed/),
    ]);
    // The card is all that a page has of a step that failed before it looked.
    const cards = listTasks(({ batchGroup }) => batchGroup === id);
    expect(cards.map(({ type, status, error }) => `${type} ${status} ${error}`)).toEqual(
      fault === 'hang'
        ? ['adobe stopped undefined']
        : [expect.stringMatching(outcome), 'adobe error dependency failed'],
    );
  });
});

test('a model of Ollama that cannot read images is asked nothing', async () => {
  storeSettings({ aiProvider: 'ollama', ollamaModel: 'qwen2.5:1.5b' });
  const [photo] = photos('a.jpg') as [string];
  const { id } = createJob({ intent: 'tavik-submit', agency: 'adobe', folder: library, files: [photo] });
  await eventually(() => outcomes(id)).toEqual([
    'ai error Pre-flight failed: model-blind qwen2.5:1.5b',
    expect.stringMatching(/^adobe error dependency failed/),
  ]);
  expect(model.chats()).toEqual([]);
});

test('a watched folder has its new photos described, but none that is excluded, also after a renaming', async () => {
  storeSettings({ watchFolders: JSON.stringify([library, `!${makeFolder('Mine')}`]) });
  makeFolder('Trip');
  await post('/api/folders/rename', { source: at('Mine'), name: 'Private' });
  const watch = await follow<WatchEvent>('/api/ai/watch/start-multi', { folders: [library, at('Gone')] });
  const told = () =>
    watch.frames.map((event) => `${event.type} ${'fileName' in event ? event.fileName : ''}`);
  await eventually(told).toEqual(['watch:started ']);

  const [secret, fresh] = photos('Private/secret.jpg', 'Trip/new.jpg') as [string, string];
  await eventually(() => titleInFile(fresh)).toBe(TITLE);
  expect(told().slice(1)).toEqual(
    ['file-detected', 'processing', 'completed'].map((it) => `watch:${it} new.jpg`),
  );

  // The next card is copied over this one.
  photos('Private/secret.jpg', 'Trip/new.jpg');
  getDb().exec('UPDATE image_metadata SET may_be_new = 1');
  await post('/api/files/replaced', { files: [secret, fresh], areNew: true });
  await eventually(() => titleInFile(fresh)).toBe(TITLE);
  expect(titleOf(secret)).toBeFalsy();

  failChats('hang');
  photos('slow.jpg', 'waiting.jpg');
  await eventually(() => getActiveJobs().length).toBe(2);
  watch.leave();
  await eventually(getActiveJobs).toEqual([]);
  expect((await read(get('/api/ai/watch/status', { folder: library })))[1]).toMatchObject({
    watching: false,
  });
});

test('what waits in a folder is given up when Auto begins anew without it', async () => {
  const [past, other] = [makeFolder('Past'), makeFolder('Other')];
  const start = async (...folders: string[]) => {
    const watch = await follow<WatchEvent>('/api/ai/watch/start-multi', { folders });
    onTestFinished(watch.leave);
    await eventually(() => watch.frames.length).toBe(folders.length);
    return watch;
  };
  const first = await start(past, other);
  failChats('hang');
  const [slow] = photos('Past/slow.jpg') as [string];
  await eventually(() => model.chats().length).toBe(1);
  const [waiting, moved, kept] = photos('Past/waiting.jpg', 'Past/moved.jpg', 'Other/kept.jpg');
  await eventually(() => getActiveJobs().length).toBe(4);
  await post('/api/files/move', { files: [moved], destination: library });

  first.leave();
  await start(other);
  await eventually(getActiveJobs).toEqual([]);
  const titles = [slow, waiting, at('moved.jpg'), kept].map((path) => titleOf(path!) || undefined);
  expect(titles).toEqual([undefined, undefined, TITLE, TITLE]);
});

test('a folder whose drive is away when Auto begins is watched, too', async () => {
  renameSync(otherDrive, `${otherDrive}-away`);
  const watch = await follow<WatchEvent>('/api/ai/watch/start-multi', { folders: [otherDrive, library] });
  onTestFinished(watch.leave);
  const started = () => watch.frames.flatMap((event) => (event.type === 'watch:started' ? event.folder : []));
  await eventually(() => started().length).toBe(2);
  for (const folder of [library, otherDrive])
    expect((await read(get('/api/ai/watch/status', { folder })))[1]).toMatchObject({ watching: true });

  watch.leave();
  const body = { folders: [makeFolder('Unwatched'), otherDrive], goesOn: true };
  const next = await follow<WatchEvent>('/api/ai/watch/start-multi', body);
  onTestFinished(next.leave);
  await eventually(() => next.frames).toMatchObject([{ type: 'watch:started', folder: otherDrive }]);
  renameSync(`${otherDrive}-away`, otherDrive);
});

test.each(['money', 'drive'])('Auto comes back to a photo once its %s is back', async (lack) => {
  const watch = await follow<WatchEvent>('/api/ai/watch/start-multi', { folders: [library] });
  onTestFinished(watch.leave);
  await eventually(() => watch.frames.length).toBe(1);
  const hasFailed = new Promise((resolve) => {
    onTestFinished(subscribeToStepEvents(({ kind }) => kind === 'step-terminal' && resolve(kind)));
  });
  model.state.fault = () => {
    if (lack === 'money') return { status: 402 };
    pulledDrive.lose();
  };
  const [first] = photos('first.jpg') as [string];
  await hasFailed;
  model.state.fault = undefined;
  if (lack === 'money') photos('second.jpg');
  else pulledDrive.restore();
  await eventually(() => titleOf(first)).toBe(TITLE);
});

test('one file is recognised, chatted about, or fails with what the model said', async () => {
  const [path] = photos('a.jpg');
  expect(await post('/api/ai/recognize', { path })).toMatchObject([200, { title: TITLE }]);
  model.state.reply = 'I would rather not.';
  expect(await post('/api/ai/chat', { message: 'Why?', imagePath: path })).toEqual([
    200,
    { reply: model.state.reply },
  ]);
  expect(await post('/api/ai/recognize', { path })).toMatchObject([
    500,
    {
      error: expect.stringMatching(/ found in AI response: I would rather not\.$/),
      debugLog: { visionResponse: model.state.reply },
    },
  ]);
});

test('Ollama is set up: its lack of a model is seen, a failed pull is no success, a good one is', async () => {
  storeSettings({ aiProvider: 'ollama' });
  const name = model.state.models.shift();
  const status = async () => (await read(call('/api/ai/ollama/status')))[1];
  const pull = async () =>
    (await follow<PullFrame>('/api/ai/ollama/pull', { model: name, ollamaUrl: model.url })).all;
  const ends = async () => (await pull()).filter(({ done }) => done);
  expect(await status()).toMatchObject({ ollamaRunning: true, visionModelFound: false, visionModel: name });
  expect(await post('/api/ai/preflight', {})).toEqual([
    200,
    { ok: false, code: 'model-missing', detail: name },
  ]);

  model.state.pullError = 'no space left';
  expect(await ends()).toEqual([{ status: 'error', done: true, error: 'no space left' }]);
  model.state.fault = () => ({ status: 404, body: { error: 'no such model' } });
  expect(await pull()).toEqual([{ status: 'error', done: true, error: 'no such model' }]);
  Object.assign(model.state, { fault: undefined, pullError: undefined });
  expect((await pull()).slice(-2)).toEqual([
    { status: 'success', done: false },
    { status: 'done', done: true },
  ]);
  expect(await status()).toMatchObject({ visionModelFound: true });
  expect(await read(get('/api/ai/ollama/models', { url: model.url }))).toEqual([
    200,
    { ok: true, models: model.state.models },
  ]);
  expect(await read(get('/api/ai/test', { verifyModel: '1' }))).toMatchObject([200, { ok: true }]);
});

test.each([
  ['batch', { paths: [] }, 400, "Missing or empty 'paths' array"],
  ['batch/stop', {}, 404, 'No running batch.'],
  ['recognize', {}, 400, "Missing 'path' in request body"],
  ['ollama/consent', { batchId: 'x', choice: 'maybe' }, 400, "Missing or invalid 'batchId' / 'choice'"],
  ['watch/start-multi', { folders: ['/no/such/folder', ''] }, 404, 'No watchable folders found'],
  ['watch/start-multi', { folders: ['/no/such/folder'], goesOn: true }, 404, 'The watch has ended'],
])('%s refuses %j', async (route, body, status, error) => {
  expect(await post(`/api/ai/${route}`, body)).toEqual([status, { error }]);
});

test.each([1, 2])('a batch on %i server(s) gives no texts to files that took its names', async (servers) => {
  const isAlone = servers === 1;
  let states: unknown;
  const second = await startModelServer();
  onTestFinished(second.close);
  if (!isAlone) storeSettings({ aiApiUrl: `${model.apiUrl};${second.apiUrl}` });
  const [a, b] = photos('a.jpg', 'b.jpg', 'x.jpg', 'y.jpg') as [string, string];
  const { reply } = model.state;
  const shifts = [
    ['a', 'c'],
    ['b', 'd'],
    ['x', 'a'],
    ['y', 'b'],
  ];
  const renames = shifts.map(([from, to]) => ({ oldPath: at(`${from}.jpg`), newName: `${to}.jpg` }));
  let renamed: Promise<unknown> | undefined;
  let asked = 0;
  model.state.reply = async () => {
    asked++;
    await eventually(() => asked).toBeGreaterThanOrEqual(servers);
    renamed ??= post('/api/files/rename', { renames });
    await renamed;
    states = getProcessingStateForFiles(['c.jpg', 'd.jpg'].map((name) => at(name)));
    return reply as string;
  };
  second.state.reply = model.state.reply;
  claimTask(addTask({ type: 'ai', folder: library, files: [a, b] }).id);
  const frames = await runBatch([a, b]);
  expect(frames.filter(({ status }) => status === 'error').map(({ error }) => error)).toEqual(
    isAlone ? [] : Array(2).fill('the file was renamed, moved or deleted after the run began'),
  );
  expect([a, b].map(titleOf)).not.toContain(TITLE);
  if (!isAlone) return;
  expect(['c.jpg', 'd.jpg'].map((name) => titleOf(at(name)))).toEqual([TITLE, TITLE]);
  // The other one was done with by then.
  expect(states).toEqual(new Map([[at('d.jpg'), 'processing']]));
});

test.each(['Rome', 'Trip'])(
  'a photo whose folder moves while it is in hand gets its texts in %s',
  async (end) => {
    makeFolder('Trip');
    const [photo, other] = photos('Trip/a.jpg', 'Trip/b.jpg') as [string, string];
    const { reply } = model.state;
    let moving: Promise<unknown> | undefined;
    model.state.reply = async () => {
      if (moving) return reply as string;
      // The folder waits for what is being written in it.
      let finishWriting = () => {};
      void withFileLock(other, () => new Promise<void>((resolve) => (finishWriting = resolve)));
      moving = post('/api/folders/rename', { source: at('Trip'), name: 'Rome' });
      await eventually(() => isHeld(photo)).toBe(true);
      setTimeout(finishWriting, 1000);
      // Another program takes the name.
      if (end === 'Trip') makeFolder('Rome', 'Old');
      return reply as string;
    };
    expect(story(await runBatch([photo])).at(-2)).toBe('completed a.jpg 1');
    expect(titleOf(at(end, 'a.jpg'))).toBe(TITLE);
    await moving;
  },
);

test('a photo whose folder another program renames while it is in hand gets its texts there', async () => {
  makeFolder('Trip');
  const [photo] = photos('Trip/a.jpg') as [string];
  const { reply } = model.state;
  model.state.reply = () => {
    if (existsSync(photo)) renameSync(at('Trip'), at('Rome'));
    queueFileAdd(at('Rome', 'a.jpg'));
    return reply as string;
  };
  expect(story(await runBatch([photo])).at(-2)).toBe('completed a.jpg 1');
  expect(titleOf(at('Rome', 'a.jpg'))).toBe(TITLE);
});

test.each([1, 2])('texts that are to stay do so in a second try, too, on %i server(s)', async (servers) => {
  const second = await startModelServer();
  onTestFinished(second.close);
  if (servers > 1) storeSettings({ aiApiUrl: `${model.apiUrl};${second.apiUrl}` });
  const [photo] = photos('a.jpg') as [string];
  await getExifTool().write(photo, {}, { writeArgs: ['-XMP:Title=Mine', '-overwrite_original'] });
  failChats({ status: 500 });
  const batch = await follow<BatchProgress>('/api/ai/batch', { paths: [photo], onlyMissing: true });
  expect(story(await batch.all).at(-2)).toBe('completed a.jpg 1');
  expect(titleOf(photo)).toBe('Mine');
});
