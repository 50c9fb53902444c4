import type { BusChannel, BusEnvelope } from '../../../common/events';
import { createAudience } from './sse-channel';

const pages = createAudience();

/** Tells every connected page. */
export function busEmit(channel: BusChannel, { type, payload }: Omit<BusEnvelope, 'channel'>): void {
  pages.tell({ channel, type, payload });
}

/** Lets a broadcaster skip the work of computing a payload that nobody would read. */
export function hasBusSubscribers(): boolean {
  return pages.size > 0;
}

/** For what is told only once: whether a page is there that reads its news. */
export function hasBusReader(): boolean {
  return pages.hasReader;
}

/** Adds a page's stream until it closes, and gives the number of connected pages. */
export const subscribeBus = pages.join;
