import { queryOptions, useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import type { FolderContents } from '../../../../common/library';
import { parseJson } from '../../../lib/client/text-lines';
import {
  parseSourceUnavailable,
  retryUnlessSourceUnavailable,
  SourceUnavailableError,
} from '../../../lib/files/sources';
import { createListingReader } from './listing-reader';

const FRESH_MS = 2000;
const POLL_MS = 5000;
/** Whether a drive is back takes the server up to seconds to find out. */
const UNAVAILABLE_POLL_MS = 30_000;

/** The folder was moved, renamed or deleted behind the page's back. */
export class FolderNotFoundError extends Error {
  readonly path: string;

  constructor(path: string) {
    super('Folder not found');
    this.name = 'FolderNotFoundError';
    this.path = path;
  }
}

export function isFolderNotFoundError(error: unknown): error is FolderNotFoundError {
  return error instanceof FolderNotFoundError;
}

export interface OpenFolderContents {
  data?: FolderContents;
  error: Error | null;
  status: 'pending' | 'error' | 'success';
  /** Only before there is anything to show. */
  isLoading: boolean;
  isError: boolean;
  refetch: () => Promise<unknown>;
}

/**
 * The listing of a folder, kept up to date while it is open. A folder that is gone or out of reach has no data,
 * whatever was known of it; after any other failure the last listing stays.
 */
export function useFolderContents(folder: string | null): OpenFolderContents {
  const query = useQuery({ ...folderContentsQuery(folder ?? ''), enabled: !!folder });
  // Member by member: the query tells its reader only of changes in what was read from it.
  const { data, error, status, isLoading, isError, refetch } = query;
  const unavailable = useStickySourceError(folder, error, status);
  const folderError = unavailable ?? (isFolderNotFoundError(error) ? error : null);
  return folderError
    ? { error: folderError, status: 'error', isLoading: false, isError: true, refetch }
    : { data, error, status, isLoading, isError, refetch };
}

export function folderContentsQuery(folder: string) {
  const queryKey = ['folder-contents', folder];
  return queryOptions({
    queryKey,
    queryFn: ({ client, signal }) => fetchFolderContents(folder, signal, client.getQueryData(queryKey)),
    staleTime: FRESH_MS,
    // The reader has done it already, for a fraction of the time.
    structuralSharing: false,
    retry: (failures, error) =>
      !isFolderNotFoundError(error) && retryUnlessSourceUnavailable(failures, error),
    refetchInterval: ({ state: { error } }) => {
      if (isFolderNotFoundError(error)) return false;
      return error instanceof SourceUnavailableError ? UNAVAILABLE_POLL_MS : POLL_MS;
    },
  });
}

const readListing = createListingReader();

export async function fetchFolderContents(
  folder: string,
  signal?: AbortSignal,
  shown?: FolderContents,
): Promise<FolderContents> {
  const response = await fetch(`/api/folders?path=${encodeURIComponent(folder)}`, { signal });
  const text = await response.text();
  if (response.ok) return readListing(folder, text, shown);

  const { status, statusText } = response;
  const body = parseJson(text)?.value;
  const unavailable = parseSourceUnavailable({ ok: false, status, body }, folder);
  if (unavailable) throw unavailable;
  if (status === 404 && codeOf(body) === 'folders.notFound') throw new FolderNotFoundError(folder);
  // HTTP/2 has no status texts.
  throw new Error(`Failed to load folder: ${statusText || status}`);
}

function codeOf(body: unknown): unknown {
  return (body as { error?: { code?: unknown } } | null)?.error?.code;
}

interface SeenError {
  folder: string | null;
  error: SourceUnavailableError;
}

/** Every new look at an absent drive would otherwise replace its notice by "Loading" for a moment. */
function useStickySourceError(
  folder: string | null,
  error: Error | null,
  status: string,
): SourceUnavailableError | null {
  const [seen, setSeen] = useState<SeenError | null>(null);
  let current = seen;
  if (error instanceof SourceUnavailableError) {
    if (seen?.error !== error || seen.folder !== folder) current = { folder, error };
  } else if (seen && (seen.folder !== folder || status !== 'pending')) {
    current = null;
  }
  if (current !== seen) setSeen(current);
  return current?.error ?? null;
}
