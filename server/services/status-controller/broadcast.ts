import type { StatusEvent } from '../../../common/events';
import { busEmit } from '../../lib/event-bus';
import { type EventStream, frameOf } from '../../lib/sse-channel';

const subscribers = new Set<EventStream>();

/** Tells everyone who follows what the agencies know. To be called when the change is committed. */
export function broadcast(event: StatusEvent): void {
  if (subscribers.size > 0) {
    const frame = frameOf(event);
    for (const stream of subscribers) stream.write(frame);
  }
  busEmit('status', { type: event.type, payload: event });
}

/** What is shown of the files in this folder may have changed; "*" stands for every folder. */
export function broadcastFolderChanged(folder: string): void {
  broadcast({ type: 'folder:changed', folder });
}

/** Sends every later event to the stream, until it closes. */
export function addStatusSubscriber(stream: EventStream): void {
  subscribers.add(stream);
  stream.onClose(() => subscribers.delete(stream));
}
