/*
 * Files that went up whole, but that no run has seen listed: it was stopped, lost its session, or gave up waiting.
 * They have no upload record, and the listing does not show them for a while, so the next run would send them again.
 */
import { resolve } from 'node:path';
import { pathKey } from '../../../lib/path-key';
import { nameKey } from '../portal/listing';
import { pond5IngestTimeoutMs } from './outcome';

/** The last file that was sent under each name. */
const sent = new Map<string, { path: string; dueAt: number }>();

export interface Transit {
  /** Whether it was this very file, and not another of its name. */
  isOwn: boolean;
  /** Once it is overdue Pond5 may have lost it, and it may be sent again. */
  isOverdue: boolean;
}

export function noteSent(folder: string, names: readonly string[]): void {
  const dueAt = Date.now() + pond5IngestTimeoutMs(names);
  for (const name of names) sent.set(nameKey(name), { path: pathKey(resolve(folder, name)), dueAt });
}

export function noteListed(names: readonly string[]): void {
  for (const name of names) sent.delete(nameKey(name));
}

export function transitOf(folder: string, name: string): Transit | undefined {
  const last = sent.get(nameKey(name));
  return last && { isOwn: last.path === pathKey(resolve(folder, name)), isOverdue: Date.now() >= last.dueAt };
}
