import type { ContentFlags } from '../../../../common/library/records';

/** All batches of one type are made before those of the next. */
export const CONTENT_TYPE_ORDER = ['none', 'editorial', 'illustration', 'ai', 'video'] as const;

export type BatchContentType = (typeof CONTENT_TYPE_ORDER)[number];

/** An AI-generated illustration counts as AI. Getty wants it the other way round, and has its own function for that. */
export function resolveContentType(
  flags: Pick<ContentFlags, 'editorial' | 'aiGenerated' | 'illustration'>,
): Exclude<BatchContentType, 'video'> {
  if (flags.editorial) return 'editorial';
  if (flags.aiGenerated) return 'ai';
  return flags.illustration ? 'illustration' : 'none';
}

export function chunkArray<Item>(items: readonly Item[], size: number): Item[][] {
  const count = Math.ceil(items.length / size);
  return Array.from({ length: count }, (_, place) => items.slice(place * size, (place + 1) * size));
}
