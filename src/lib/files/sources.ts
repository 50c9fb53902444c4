import { SOURCE_UNAVAILABLE_CODE } from '../../../common/api-error';
import type { SourceState } from '../../../common/library/records';
import { rootFinder } from '../../../common/paths';
import type { Answer } from '../client/api';

/*
 * The drive of a workspace may be unplugged. Its files are then still known, but nothing can be done with
 * them, and nothing about them may be concluded.
 */

export type UnavailableSourceState = Exclude<SourceState, 'ok'>;

const UNAVAILABLE_SOURCE_STATES: readonly UnavailableSourceState[] = [
  'missing',
  'unreachable',
  'denied',
  'notMounted',
];

export class SourceUnavailableError extends Error {
  /** The workspace as the user added it. */
  readonly root: string;
  readonly state: UnavailableSourceState;
  /** What was asked for. */
  readonly path?: string;

  constructor(root: string, state: UnavailableSourceState, path?: string) {
    super('Source folder unavailable');
    this.name = 'SourceUnavailableError';
    this.root = root;
    this.state = state;
    if (path !== undefined) this.path = path;
  }

  /** For `describeServerError`. */
  get code(): string {
    return sourceErrorCode(this.state);
  }
}

/** The error in a refusal that comes from an unplugged drive; null for every other answer. */
export function parseSourceUnavailable(
  { status, body }: Answer,
  path?: string,
): SourceUnavailableError | null {
  if (status !== 503) return null;
  const { error } = (body ?? {}) as { error?: { code?: unknown; root?: unknown; state?: unknown } | null };
  if (error?.code !== SOURCE_UNAVAILABLE_CODE || typeof error.root !== 'string') return null;
  const state = UNAVAILABLE_SOURCE_STATES.find((known) => known === error.state);
  return new SourceUnavailableError(error.root, state ?? 'unreachable', path);
}

/** For the `retry` of a query: asking again does not plug the drive in. */
export function retryUnlessSourceUnavailable(failures: number, error: unknown): boolean {
  return !(error instanceof SourceUnavailableError) && failures < 3;
}

export function sourceUnavailableMessageKey(state: UnavailableSourceState): string {
  return `errors:${sourceErrorCode(state)}`;
}

function sourceErrorCode(state: UnavailableSourceState): string {
  return state === 'denied' ? 'folders.sourceDenied' : SOURCE_UNAVAILABLE_CODE;
}

/** What the rules read of a workspace. It has no availability until it was probed. */
export interface SourceRoot {
  path: string;
  availability?: SourceState;
}

interface UnavailableRoot {
  root: string;
  state: UnavailableSourceState;
}

/** Only the innermost workspace around the path decides. */
export function findUnavailableRoot(path: string, workspaces: readonly SourceRoot[]): UnavailableRoot | null {
  return unavailableRootFinder(workspaces)(path);
}

function unavailableRootFinder(workspaces: readonly SourceRoot[]): (path: string) => UnavailableRoot | null {
  const findRoot = rootFinder(workspaces);
  return (path) => {
    const { path: root, availability = 'ok' } = findRoot(path) ?? { path };
    return availability === 'ok' ? null : { root, state: availability };
  };
}

interface MarkedFile {
  path: string;
  sourceUnavailable?: UnavailableSourceState;
}

/** The same list when no file is affected, so that nothing renders again. */
export function markUnavailableFiles<File extends MarkedFile>(
  files: File[],
  workspaces: readonly SourceRoot[],
): File[] {
  if (workspaces.every(({ availability = 'ok' }) => availability === 'ok')) return files;
  const findRoot = unavailableRootFinder(workspaces);
  const marked = files.map((file) => {
    const found = findRoot(file.path);
    return found ? { ...file, sourceUnavailable: found.state } : file;
  });
  return countUnavailableFiles(marked) ? marked : files;
}

export function firstUnavailableState(files: readonly MarkedFile[]): UnavailableSourceState | undefined {
  return files.find((file) => file.sourceUnavailable)?.sourceUnavailable;
}

export function countUnavailableFiles(files: readonly MarkedFile[]): number {
  return files.filter((file) => file.sourceUnavailable).length;
}
