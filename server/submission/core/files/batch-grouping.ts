import { randomInt } from 'node:crypto';
import type { ContentFlags } from '../../../../common/library/records';
import { clockTime, localDay } from '../../../../common/local-time';

/** All batches of one type are made before those of the next. */
export const CONTENT_TYPE_ORDER = ['none', 'editorial', 'illustration', 'ai', 'video'] as const;

export type BatchContentType = (typeof CONTENT_TYPE_ORDER)[number];

export function resolveContentType(
  flags: Pick<ContentFlags, 'editorial' | 'aiGenerated' | 'illustration'>,
): Exclude<BatchContentType, 'video'> {
  if (flags.editorial) return 'editorial';
  if (flags.aiGenerated) return 'ai';
  return flags.illustration ? 'illustration' : 'none';
}

/** Such as "adobe_20260301_142530_087_0a3f", by the local clock. */
export function generateBatchId(platform: string, now = new Date()): string {
  return [
    platform,
    localDay(now).replaceAll('-', ''),
    clockTime(now).replaceAll(':', ''),
    String(now.getMilliseconds()).padStart(3, '0'),
    randomInt(0xffff).toString(16).padStart(4, '0'),
  ].join('_');
}

export function chunkArray<Item>(items: readonly Item[], size: number): Item[][] {
  const count = Math.ceil(items.length / size);
  return Array.from({ length: count }, (_, place) => items.slice(place * size, (place + 1) * size));
}
