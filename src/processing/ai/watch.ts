import { t } from 'i18next';
import type { WatchEvent } from '../../../common/ai/watch';
import { normalizePath } from '../../../common/paths';
import { sleep } from '../../../common/within';
import { readableAiError } from '../../lib/ai/messages';
import { streamWatch } from '../../lib/ai/requests';
import { describeServerError } from '../../lib/client/api';
import { getClientLogger } from '../../lib/client/client-log';
import { SourceUnavailableError } from '../../lib/files/sources';
import { notify } from '../../lib/shell/toast';
import { createStore, useField } from '../../lib/view/store';

/* "Auto": while the page holds the stream open, the server describes every new file of the marked folders. */

const KEPT_EVENTS = 500;
const STOPPED_NOTICE = 'watch-stopped';
const RETRY_MS = 1000;

interface WatchEntry {
  id: string;
  event: WatchEvent;
}

interface WatchState {
  isWatching: boolean;
  /** Another each time when the user switches it on. */
  session: number;
  /** What the stream was started with. */
  folders: readonly string[];
  watchEvents: readonly WatchEntry[];
  /** The path keys of the files that are being described. */
  filesInWork: readonly string[];
}

const NO_FILES: readonly string[] = [];

export const watchStore = createStore<WatchState>({
  isWatching: false,
  session: 0,
  folders: [],
  watchEvents: [],
  filesInWork: NO_FILES,
});

export const useIsWatching = () => useField(watchStore, 'isWatching');
export const useWatchEvents = () => useField(watchStore, 'watchEvents');
export const useWatchedFilesInWork = () => useField(watchStore, 'filesInWork');

const listeners = new Set<(event: WatchEvent) => void>();

/** Hears each event once, however many are kept. */
export function onWatchEvent(listener: (event: WatchEvent) => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

let stream: AbortController | undefined;
let counter = 0;
const nextWatchEventId = () => `watch-${Date.now()}-${++counter}`;

/** Resolves when the watch is over. A watch that only moves to other folders keeps its session. */
export async function startWatch(
  folders: readonly string[],
  session = watchStore.get().session + 1,
): Promise<void> {
  stopWatch();
  if (folders.length === 0) return;
  notify.dismiss(STOPPED_NOTICE);
  const own = new AbortController();
  stream = own;
  watchStore.set({ isWatching: true, session, folders, watchEvents: [] });
  try {
    await keepStreaming(folders, own.signal, (event) => stream === own && take(event));
  } catch (error) {
    if (!own.signal.aborted) report(error);
  } finally {
    if (stream === own) stopWatch();
  }
}

/**
 * A browser closes its connections whenever the computer's network changes. The watch stands for a few seconds more, so
 * the page asks to go on with it until it gets an answer. To a new watch, what has come meanwhile would be old.
 */
async function keepStreaming(
  folders: readonly string[],
  signal: AbortSignal,
  onEvent: (event: WatchEvent) => void,
): Promise<void> {
  let broken: TypeError | undefined;
  for (;;) {
    try {
      return await streamWatch(folders, broken !== undefined, signal, onEvent);
    } catch (error) {
      // Only a connection fails with a `TypeError`. The refusal to go on says less than what came before it.
      if (signal.aborted || !(error instanceof TypeError)) throw broken ?? error;
      broken = error;
    }
    // The end of their work may be told to nobody.
    watchStore.set({ filesInWork: NO_FILES });
    await sleep(RETRY_MS, signal);
  }
}

export function stopWatch(): void {
  stream?.abort();
  stream = undefined;
  watchStore.set({ isWatching: false, filesInWork: NO_FILES });
}

function take(event: WatchEvent): void {
  const { watchEvents, filesInWork } = watchStore.get();
  watchStore.set({
    watchEvents: [...watchEvents, { id: nextWatchEventId(), event }].slice(-KEPT_EVENTS),
    filesInWork: inWorkAfter(filesInWork, event),
  });
  for (const listener of listeners) listener(event);
  // The stream goes too: a switch that shows "off" must not leave other folders watched.
  if (event.type === 'watch:stopped') stopWatch();
}

function inWorkAfter(files: readonly string[], event: WatchEvent): readonly string[] {
  if (!('filePath' in event) || event.type === 'watch:file-detected') return files;
  const key = normalizePath(event.filePath);
  const others = files.filter((file) => file !== key);
  return event.type === 'watch:processing' ? [...others, key] : others;
}

function report(error: unknown): void {
  const log = getClientLogger('watcher');
  if (error instanceof SourceUnavailableError) {
    log.warn('watch source unavailable', { op: 'start-multi', root: error.root, state: error.state });
  } else log.error('SSE error', { op: 'sse', error: String(error) });
  // As a rule the computer has slept, and nobody was there to read it.
  notify.error(t('ai:log.watchStopped'), {
    id: STOPPED_NOTICE,
    description: describeServerError(error, t),
    duration: Number.POSITIVE_INFINITY,
  });
}

/** The events as lines of a log. */
export function watchLogOf(entries: readonly WatchEntry[]): string[] {
  const begun = new Map<string, number>();
  return entries.flatMap(({ event }) => {
    switch (event.type) {
      case 'watch:started':
        return t('ai:log.watchingFolder', { folder: event.folder });
      case 'watch:processing':
        begun.set(event.filePath, event.timestamp);
        return t('ai:log.processing', { fileName: event.fileName });
      case 'watch:completed': {
        const seconds = (event.timestamp - (begun.get(event.filePath) ?? event.timestamp)) / 1000;
        return `✓ ${event.fileName} (${seconds.toFixed(1)}s)`;
      }
      case 'watch:error':
        return `✗ ${event.fileName}: ${readableAiError(event.error)}`;
      case 'watch:stopped':
        return t('ai:log.watchStopped');
      default:
        return [];
    }
  });
}
