import type { FolderEvent } from '../../../common/events';
import { busEmit } from '../../lib/event-bus';
import { debugLog } from '../../lib/logger/debug-log';
import { type EventStream, frameOf } from '../../lib/sse-channel';

/**
 * News of folders on disk, as the watcher finds them. The status controller has a `folder:changed` of its own,
 * on another channel: that one is about what the agencies know.
 */

const subscribers = new Set<EventStream>();

/** A folder directly under this one was made or changed, or something in it is gone. */
export function broadcastFolderChange(parentPath: string): void {
  broadcast({ type: 'folder:changed', parentPath });
}

/** Pages answer by reading these folders into the index. */
export function broadcastNewFolders(folders: readonly string[]): void {
  if (folders.length > 0) broadcast({ type: 'folder:new-detected', folders: [...folders] });
}

/** Sends every later event to the stream, until it closes. */
export function addFolderSubscriber(stream: EventStream): void {
  subscribers.add(stream);
  debugLog('FolderWatcher', `SSE client connected (${subscribers.size} total)`);
  stream.onClose(() => {
    subscribers.delete(stream);
    debugLog('FolderWatcher', `SSE client disconnected (${subscribers.size} total)`);
  });
}

function broadcast(event: FolderEvent): void {
  if (subscribers.size > 0) {
    const frame = frameOf(event);
    for (const stream of subscribers) stream.write(frame);
  }
  busEmit('folders', { type: event.type, payload: event });
}
