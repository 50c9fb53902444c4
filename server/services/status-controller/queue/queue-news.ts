import type { QueueFrame } from '../../../../common/jobs/queue';
import { createAnnouncer } from '../../../lib/announcer';
import { createAudience, type EventStream } from '../../../lib/http/sse-channel';
import { debugLog, isDebugLogsEnabled } from '../../../lib/logger/debug-log';
import { broadcastFolderChanged } from '../broadcast';
import { keepTasks } from './kept-tasks';
import { allRecords } from './task-list';

const subscribers = createAudience();
const changedFolders = new Set<string>();

/** Sends every later `queue:changed` frame to the stream, until it closes. */
export function addQueueSubscriber(stream: EventStream): void {
  subscribers.join(stream);
}

/** Each frame is the whole queue, so changes that come together (a run commits 100 files at once) share one. */
export function announceChange(folder?: string): void {
  if (folder) changedFolders.add(folder);
  announce();
}

const announce = createAnnouncer(() => {
  const tasks = allRecords().map(({ task }) => task);
  if (isDebugLogsEnabled()) {
    debugLog('badge', `queue: ${tasks.map(({ id, status }) => `${id}=${status}`).join(', ') || 'empty'}`);
  }
  subscribers.tell({ type: 'queue:changed', tasks } satisfies QueueFrame);
  for (const folder of changedFolders) broadcastFolderChanged(folder);
  changedFolders.clear();
  keepTasks();
});
