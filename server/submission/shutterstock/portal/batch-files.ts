/* What a chunk's submit knows of each of its files. All that is told, stored, removed or sent again follows from it. */
import type { FailureReason } from '../../../../common/jobs/failure-reasons';
import type { Resolution } from './submit/outcome';

type FileState =
  /** No attempt has selected it. */
  | 'waiting'
  /** It was selected, and the portal still lists it. */
  | 'tried'
  /** Submit was clicked for it, and nothing shows yet what came of that. Neither failed nor removed. */
  | 'unconfirmed'
  /** It carries a media id, or left the awaiting list at a click. Nothing that is heard later changes that. */
  | 'submitted'
  /** Held for the next window of the quota. */
  | 'limited'
  /** With Auto Submit off: its card waits for the user. */
  | 'parked';

export interface BatchFile {
  state: FileState;
  /** Why it is not submitted. Known before the first attempt, it keeps the file out of all of them. */
  reason?: FailureReason;
  /** Whether the portal kept quiet or announced success at a click. Its place on the list may then be mere lag. */
  doubt?: 'silent' | 'announced';
  /** On the awaiting list after the upload. */
  wasSeen?: boolean;
  /** Of a submitted file, every id under which the portal may go on listing it. */
  recordIds?: readonly string[];
  /** Of a submitted file, as soon as the portal tells its media id. */
  outcome?: Resolution;
  /** Its card is the user's to complete and submit, so that nothing removes it. */
  isForUser?: boolean;
  /** Of a file that did not go. "removed" is proven; without either the portal has none. */
  card?: 'removed' | 'left';
}

/** By name, in the order of the chunk. */
export type BatchFiles = Map<string, BatchFile>;

export function newBatchFiles(names: readonly string[]): BatchFiles {
  return new Map(names.map((name) => [name, { state: 'waiting' }]));
}

export function namesWhere(files: BatchFiles, test: (file: BatchFile, name: string) => boolean): string[] {
  return [...files].flatMap(([name, file]) => (test(file, name) ? name : []));
}

export function inState(files: BatchFiles, ...states: FileState[]): string[] {
  return namesWhere(files, ({ state }) => states.includes(state));
}

/** The portal did not take it, and it does not wait for the quota. */
export function isUnsent({ state }: BatchFile): boolean {
  return state === 'waiting' || state === 'tried';
}

/** Another card has its name. So it is never ticked, written or removed. */
export function hasNamesake({ reason }: BatchFile): boolean {
  return reason?.kind === 'same-name-on-portal';
}

/** Its fate is known, so that its name need not be remembered as one that may still arrive. */
export function isSettled({ state, card }: BatchFile): boolean {
  return state === 'submitted' || state === 'parked' || card === 'removed';
}

export function holdBack(files: BatchFiles, names: Iterable<string>, reason: FailureReason): void {
  for (const name of names) change(files, name, { reason });
}

export function change(files: BatchFiles, name: string, news: Partial<BatchFile>): void {
  const file = files.get(name);
  if (file) Object.assign(file, news);
}
