import type { FolderEvent } from '../../../../common/events';
import { busEmit } from '../../../lib/http/event-bus';
import { createAudience, type EventStream } from '../../../lib/http/sse-channel';
import { debugLog } from '../../../lib/logger/debug-log';

/*
 * News of folders on disk, as the watcher finds them. The status controller has a `folder:changed` of its own,
 * on another channel: that one is about what the agencies know.
 */

const followers = createAudience();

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
  const total = followers.join(stream, (remaining) => {
    debugLog('FolderWatcher', `SSE client disconnected (${remaining} total)`);
  });
  debugLog('FolderWatcher', `SSE client connected (${total} total)`);
}

function broadcast(event: FolderEvent): void {
  followers.tell(event);
  busEmit('folders', { type: event.type, payload: event });
}
