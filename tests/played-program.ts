/*
 * The pages and the server of one program, in this process and by the test's clock. Their own modules are at work;
 * played are the model, the agencies' runs and the watched disk. For tests that run in jsdom.
 */
import { IncomingMessage, ServerResponse } from 'node:http';
import { Socket } from 'node:net';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import Koa from 'koa';
import { vi } from 'vitest';
import type { TrackedAgency } from '../common/agencies/agencies';
import type { PreflightResult } from '../common/ai/readiness';
import type { AiRecognitionResult } from '../common/ai/recognition';
import { type CreateJobInput, isTerminal, type TaskType } from '../common/jobs/jobs';
import type { QueueTaskStatus } from '../common/jobs/queue';
import { isAbsoluteEntry } from '../common/jobs/submit-file-key';
import type { WantedTexts } from '../server/services/status-controller/queue/text-requests';
import type { TrackedRun } from '../server/submission/core/agency';

/** It must be there to be watched, but nothing lies in it. */
export const FOLDER = process.env.HOME!;
/** The clock moves by this much at a time. */
const TICK_MS = 50;
/** From the end of the window to that of the server. */
const CLOSING_MS = 1000;

const { setImmediate } = globalThis;

/** What a test needs of a page. Its modules are written for browsers, and are loaded without their types. */
export interface Page {
  addTask(type: TaskType, folder: string, options: object): void;
  stopTask(type: TaskType): Promise<void>;
  skipTask(type: TaskType): Promise<void>;
  stopAllJobs(): Promise<void>;
  buildFolderJob(
    agency: TrackedAgency,
    folder: string,
    files: { name: string; path: string; metadataComplete: boolean }[],
    options: object,
  ): CreateJobInput;
  postJob(input: CreateJobInput): Promise<unknown>;
  startWatch(folders: readonly string[], session?: number): Promise<void>;
  stopWatch(): void;
  answerInterruptedJobs(answer: 'resume' | 'discard'): Promise<void>;
  syncQueue(): Promise<void>;
  startCoordinator(): () => void;
  taskStore: {
    get(): {
      tasks: readonly { type: TaskType; status: string }[];
      aiRunSummary: Record<'redoable' | 'contentErrors', { path: string }[]> | null;
    };
  };
}

const PAGE_MODULES = [
  'processing/tasks/starting',
  'processing/tasks/stopping',
  'processing/tasks/task-store',
  'processing/tasks/coordinator',
  'processing/tasks/queue-sync',
  'processing/submit/job-request',
  'processing/ai/watch',
  'lib/jobs/jobs',
];

async function loadPage(): Promise<Page> {
  vi.resetModules();
  const modules = PAGE_MODULES.map((name) => import(/* @vite-ignore */ `../src/${name}`));
  return Object.assign({}, ...(await Promise.all(modules)));
}

async function loadServer() {
  vi.resetModules();
  // A batch loads these when it needs them, and has to find them: later, they would bring a server of their own.
  await import('../server/ai/batch/loops');
  await import('../server/ai/batch/readiness/preflight');
  await import('../server/ai/batch/unload');
  return {
    ...(await import('../server/ai/batch/watch')),
    ...(await import('../server/ai/providers/model-request')),
    ...(await import('../server/coordinator-wiring')),
    ...(await import('../server/lib/http/request-body')),
    ...(await import('../server/lib/turns/run-slot')),
    ...(await import('../server/services/job-coordinator')),
    ...(await import('../server/services/metadata/embedded/embedded-import')),
    ...(await import('../server/services/metadata/metadata-index')),
    ...(await import('../server/services/status-controller/queue/kept-tasks')),
    ...(await import('../server/services/status-controller/queue/processing-queue')),
    ...(await import('../server/services/status-controller/queue/processing-state')),
    ...(await import('../server/services/storage/database')),
    ...(await import('../server/services/storage/migrate')),
    ...(await import('../server/services/storage/migrations')),
    routers: [
      (await import('../server/routes/ai/generation')).aiRoutes,
      (await import('../server/routes/ai/watch')).watchRoutes,
      (await import('../server/routes/jobs/jobs')).jobRoutes,
      (await import('../server/routes/jobs/processing-queue')).processingQueueRoutes,
      (await import('../server/routes/submission/pipeline')).pipelineRoutes,
    ],
  };
}

/** Hears what reaches the outside. */
interface Outside {
  /** Before each batch. Resolves to whether the model can be asked. */
  loadModel(): Promise<boolean>;
  /** For the texts of one photo. The next one follows when it has them, or has failed. */
  onInquiry(path: string, wanted: WantedTexts): void;
  /** The run's end comes with `endRun`. */
  onRun(agency: TrackedAgency, paths: string[]): void;
}

export type Program = Awaited<ReturnType<typeof startProgram>>;

let emptyLibrary: Buffer | undefined;

/** With the library that another program has left, or an empty one. */
export async function startProgram({ loadModel, onInquiry, onRun }: Outside, library = emptyLibrary) {
  const pages = [await loadPage(), await loadPage()] as const;
  let inquiry: { answer(): void; fail(error: Error): void } | undefined;
  const runs = new Map<TrackedAgency, (failure?: string) => void>();
  const watchers = new Set<(path: string) => void>();
  let isWindowOpen = true;

  const recognizeAndSaveOnce = (
    path: string,
    { signal, keywordsOverride, onlyMissing }: WantedTexts & { signal: AbortSignal },
  ) =>
    new Promise<AiRecognitionResult>((resolve, reject) => {
      const known = textsOf(path);
      if (onlyMissing && isReady(path)) return resolve(known);
      signal.onabort = () => {
        inquiry = undefined;
        reject(new DOMException('aborted', 'AbortError'));
      };
      inquiry = {
        answer() {
          const title = (onlyMissing && known.title) || keywordsOverride || 'new';
          saveTexts(path, title);
          resolve({ ...textsOf(path), debugLog: {} });
        },
        fail: reject,
      };
      onInquiry(path, { keywordsOverride, onlyMissing });
    });

  const runOf =
    (agency: TrackedAgency): TrackedRun =>
    ({ folder, files = [], runId }, emit, signal) =>
      new Promise((resolve, reject) => {
        const totalFiles = files.length;
        const timestamp = Date.now();
        emit({ type: 'pipeline:started', agency, folder, totalFiles, runId, timestamp });
        signal.addEventListener('abort', () => runs.delete(agency) && resolve());
        runs.set(agency, (failure) => {
          runs.delete(agency);
          if (failure) return reject(new Error(failure));
          const summary = {
            totalFiles,
            uploaded: totalFiles,
            submitted: totalFiles,
            limited: 0,
            failed: 0,
            skipped: 0,
          };
          emit({ type: 'pipeline:completed', summary, timestamp });
          resolve();
        });
        onRun(
          agency,
          files.map((file) => (isAbsoluteEntry(file) ? file : join(folder, file))),
        );
      });

  // In memory, no change waits for the disk.
  const openLibrary = function open() {
    return new Database(library ?? ':memory:');
  };
  vi.doMock('better-sqlite3', () => ({ default: openLibrary }));
  vi.doMock('../server/ai/recognition/save', () => ({ recognizeAndSaveOnce }));
  const preflightAi = async (): Promise<PreflightResult> =>
    (await loadModel()) ? { ok: true } : { ok: false, code: 'start-timeout' };
  vi.doMock('../server/ai/batch/readiness/preflight', () => ({ preflightAi }));
  vi.doMock('../server/ai/batch/unload', () => ({ unloadOllamaModels: async () => {} }));
  vi.doMock('../server/submission/agencies', () => ({
    loadAgency: async (id: TrackedAgency) => ({ id, run: runOf(id) }),
  }));
  vi.doMock('../server/ai/batch/arrivals', () => ({
    trackArrivals(_quietMs: number, onArrival: (path: string) => void) {
      watchers.add(onArrival);
      return { noteContents: async () => {}, close: () => watchers.delete(onArrival) };
    },
  }));
  vi.doMock('../server/services/library/watch/tree-watcher', () => ({
    watchTree: async () => ({ close: async () => {} }),
  }));
  vi.doMock('../server/lib/http/event-bus', async (load) => {
    const bus = await load<typeof import('../server/lib/http/event-bus')>();
    let isOnItsWay = false;
    const busEmit: typeof bus.busEmit = (...news) => {
      isOnItsWay = true;
      process.nextTick(() => {
        isOnItsWay = false;
      });
      bus.busEmit(...news);
    };
    return { ...bus, busEmit, hasBusReader: () => isWindowOpen && !isOnItsWay };
  });
  vi.doMock('../server/services/library/files/file-transfer', () => ({ pathExists: async () => true }));
  vi.doMock('../server/services/sources/source-probe', () => ({
    probeSourceRoot: async () => 'ok',
    checkSourceFor: async () => undefined,
    checkSourcesFor: async () => new Map(),
  }));

  const server = await loadServer();
  const isReady = (path: string) => server.batchCheckMetadataStatus([path]).values().next().value === true;
  const textsOf = (path: string) => server.getEditableMetadata(path) ?? server.emptyMetadata();
  function saveTexts(path: string, title: string, isComplete = true): void {
    const keywords = isComplete ? Array.from({ length: 50 }, (_, at) => `word${at}`) : [];
    const description = isComplete ? title : '';
    server.saveMetadataCache(path, 1, { ...server.emptyMetadata(), title, description, keywords });
  }

  const db = server.initDatabase({ dbPath: ':memory:' });
  server.runMigrations(db, server.allMigrations);
  emptyLibrary ??= db.serialize();
  server.wireJobCoordinator();
  server.recoverOnStartup();
  server.startWatchdog(server.isRunActive);

  const app = new Koa().use(server.readBody);
  for (const router of server.routers) app.use(router.routes());
  const handle = app.callback();
  /** Answers whose client is there. */
  const open = new Set<ServerResponse>();
  const unanswered = new Set<ServerResponse>();

  function leave(response: ServerResponse): void {
    unanswered.delete(response);
    if (open.delete(response)) response.emit('close');
  }

  /** Without a socket. What is asked by a page that is closed never ends. */
  const ask = (url: string, { method = 'GET', body, signal }: RequestInit = {}) =>
    new Promise<Response>((resolve, reject) => {
      if (!isWindowOpen) return;
      const request = new IncomingMessage(new Socket());
      Object.assign(request, { method, url, headers: body ? { 'content-type': 'application/json' } : {} });
      for (const part of [body, null]) if (part !== undefined) request.push(part);
      const response = new ServerResponse(request);
      open.add(response);
      unanswered.add(response);

      let client: ReadableStreamDefaultController<Uint8Array>;
      const stream = new ReadableStream<Uint8Array>({
        start: (controller) => {
          client = controller;
        },
      });
      const answer = () =>
        unanswered.delete(response) && resolve(new Response(stream, { status: response.statusCode }));
      const write = (text?: unknown) => {
        if (text && open.has(response)) client.enqueue(new TextEncoder().encode(String(text)));
      };
      const end = (text?: unknown) => {
        write(text);
        response.finished = true;
        answer();
        if (open.has(response)) client.close();
        leave(response);
      };
      Object.assign(response, { flushHeaders: answer, write, end });
      signal?.addEventListener('abort', () => {
        const error = new DOMException('aborted', 'AbortError');
        reject(error);
        if (open.has(response)) client.error(error);
        leave(response);
      });
      // On its way, other things happen.
      setImmediate(() => void handle(request, response));
    });
  vi.stubGlobal('fetch', ask);

  /** All that needs no clock has happened when this resolves. */
  async function rest(): Promise<void> {
    do await new Promise((resolve) => setImmediate(resolve));
    while (unanswered.size > 0);
  }

  async function pass(ms: number): Promise<void> {
    for (let passed = 0; passed < ms; passed += TICK_MS) {
      vi.advanceTimersByTime(TICK_MS);
      await rest();
    }
  }

  /** Also when the model has not been asked. */
  async function answerInquiry(failure?: Error): Promise<void> {
    const asked = inquiry;
    inquiry = undefined;
    if (failure) asked?.fail(failure);
    else asked?.answer();
    await rest();
  }

  /** Gives the library as it is left. What was at work never goes on. */
  async function end(how: 'close' | 'kill'): Promise<Buffer> {
    isWindowOpen = false;
    if (how === 'close') {
      // The window goes first, and its streams with it.
      for (const response of open) leave(response);
      await pass(CLOSING_MS);
      server.stopWatchdog();
      server.suspendCoordinator();
      server.stopKeepingTasks();
      await Promise.all([server.stopAllRuns(), server.stopAllWatchers()]);
    }
    await rest();
    // With none of the timers that have been set.
    vi.useFakeTimers({ now: Date.now() });
    const left = db.serialize();
    server.closeDatabase();
    return left;
  }

  return {
    pages,
    isReady,
    hasTexts: (path: string) => textsOf(path).title !== '',
    saveTexts,
    rest,
    pass,
    isAsked: () => inquiry !== undefined,
    answerInquiry,
    /** False when none is at work. */
    endRun(agency: TrackedAgency, failure?: string): boolean {
      const end = runs.get(agency);
      end?.(failure);
      return end !== undefined;
    },
    listTasks: () => server.listTasks(),
    isWatched: () => watchers.size > 0,
    arrive: (path: string) => watchers.forEach((tell) => void tell(path)),
    refusal: () => new server.ModelHttpError('OpenAI', 401, 'no such key'),
    isAtWork: () =>
      server.getActiveJobs().length > 0 || server.listTasks(({ status }) => !isTerminal(status)).length > 0,
    getAgenciesAtWork: server.getAgenciesAtWork,
    filesOf: (type: TaskType, fits: (status: QueueTaskStatus) => boolean) =>
      server.listTasks((task) => task.type === type && fits(task.status)).flatMap(({ files }) => files),
    isAskingToResume: () => server.getInterruptedJobs().length > 0,
    end,
  };
}
