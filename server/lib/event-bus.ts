import type { BusChannel, BusEnvelope } from '../../common/events';
import { type EventStream, frameOf } from './sse-channel';

const subscribers = new Set<EventStream>();

/** Tells every connected page. Costs nothing while none is connected. */
export function busEmit(channel: BusChannel, { type, payload }: Omit<BusEnvelope, 'channel'>): void {
  if (subscribers.size === 0) return;
  const frame = frameOf({ channel, type, payload });
  for (const stream of subscribers) stream.write(frame);
}

/** Lets a broadcaster skip the work of computing a payload that nobody would read. */
export function hasBusSubscribers(): boolean {
  return subscribers.size > 0;
}

/** Adds a page's stream until it closes, and gives the number of connected pages. */
export function subscribeBus(stream: EventStream, onLeave?: (remaining: number) => void): number {
  subscribers.add(stream);
  stream.onClose(() => {
    subscribers.delete(stream);
    onLeave?.(subscribers.size);
  });
  return subscribers.size;
}
