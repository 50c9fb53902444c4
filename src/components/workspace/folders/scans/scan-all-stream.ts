import { useEffect, useState } from 'react';
import { ServerError } from '../../../../lib/client/api';
import { scanTree } from '../../../../lib/folders/folder-metadata';
import { beginScanAll, endScanAll } from './scan-all';

export interface ScanAllState {
  /** Files to read; those that were known before are in `skipped`. */
  total: number;
  scanned: number;
  /** Of the scanned ones, those that could not be read. */
  unreadable: number;
  skipped: number;
  folderCount: number;
  done: boolean;
  failed: boolean;
  /** What broke the scan off. A server that refuses it, or falls silent, gives no reason. */
  error?: string;
}

const IDLE_SCAN_ALL_STATE: ScanAllState = {
  total: 0,
  scanned: 0,
  unreadable: 0,
  skipped: 0,
  folderCount: 0,
  done: false,
  failed: false,
};

/**
 * Has the server read a whole folder tree, and follows it. Newly found folders wait while one is followed. For
 * another folder the caller mounts anew. Of a folder that `isNew` no file counts as known before.
 */
export function useScanAllStream(folderPath: string, { isNew = false } = {}): ScanAllState {
  const [state, setState] = useState(IDLE_SCAN_ALL_STATE);
  useEffect(() => {
    const stop = new AbortController();
    const change = (changes: Partial<ScanAllState>) => {
      if (!stop.signal.aborted) setState((before) => ({ ...before, ...changes }));
    };
    followScanAll(folderPath, isNew, stop.signal, change).catch((error: Error) => {
      const reason = error instanceof ServerError ? undefined : error.message || 'Unknown error';
      change({ failed: true, error: reason });
    });
    return () => stop.abort();
  }, [folderPath, isNew]);

  useEffect(() => {
    beginScanAll();
    return endScanAll;
  }, []);
  return state;
}

async function followScanAll(
  path: string,
  isNew: boolean,
  signal: AbortSignal,
  change: (changes: Partial<ScanAllState>) => void,
): Promise<void> {
  let done = false;
  /** The server begins to read a new folder as soon as it hears of it, before it is asked to. */
  let readAhead = 0;
  await scanTree(path, signal, (record) => {
    if (record.type === 'count') {
      const { total, skipped = 0, folders } = record;
      if (isNew) readAhead = skipped;
      const counts = { total: total + readAhead, scanned: readAhead, skipped: skipped - readAhead };
      change({ ...counts, folderCount: folders });
    } else if (record.type === 'progress') {
      change({ scanned: readAhead + record.scanned, unreadable: record.errors });
    } else if (record.type === 'done') {
      done = true;
      change({ done });
    }
  });
  // A scan that fails on the way just falls silent.
  if (!done) change({ failed: true });
}
