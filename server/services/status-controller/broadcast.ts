import { win32 } from 'node:path';
import type { StatusEvent } from '../../../common/events';
import { busEmit } from '../../lib/http/event-bus';
import { createAudience, type EventStream } from '../../lib/http/sse-channel';

const followers = createAudience();

/** Tells everyone who follows what the agencies know. To be called when the change is committed. */
export function broadcast(event: StatusEvent): void {
  followers.tell(event);
  busEmit('status', { type: event.type, payload: event });
}

/** What is shown of the files in this folder may have changed; "*" stands for every folder. */
export function broadcastFolderChanged(folder: string): void {
  broadcast({ type: 'folder:changed', folder });
}

/** The folder that holds a file, whichever separator its path is written with. */
export function extractFolder(filePath: string): string {
  return win32.dirname(filePath);
}

/** Sends every later event to the stream, until it closes. */
export function subscribe(stream: EventStream): void {
  followers.join(stream);
}
