import { type ReactElement, useEffect, useState } from 'react';
import { subscribeServerEvents } from '../../../../lib/client/event-bus';
import { ScanAllStatusBar } from './ScanAllStatusBar';
import { isScanAllRunning, subscribeScanAll } from './scan-all';

interface ScanQueue {
  folders: string[];
  /** Which of them is being read. */
  at: number;
  active: boolean;
}

const EMPTY_QUEUE: ScanQueue = { folders: [], at: 0, active: false };

/** Reads folders that appear in the library one after another, once no other scan of a whole tree runs. */
export function useNewFolderScanQueue(): { ui: ReactElement | null } {
  const [{ folders, at, active }, setQueue] = useState(EMPTY_QUEUE);

  useEffect(
    () =>
      subscribeServerEvents('folders', (event) => {
        if (event?.type !== 'folder:new-detected' || !event.folders?.length) return;
        setQueue((queue) => ({ ...queue, folders: [...queue.folders, ...event.folders] }));
      }),
    [],
  );

  const isWaiting = folders.length > 0 && !active;
  useEffect(() => {
    if (!isWaiting) return;
    const startWhenFree = () => {
      if (!isScanAllRunning()) setQueue((queue) => ({ ...queue, active: true }));
    };
    startWhenFree();
    return subscribeScanAll(startWhenFree);
  }, [isWaiting]);

  const next = () =>
    setQueue((queue) => (queue.at + 1 < queue.folders.length ? { ...queue, at: queue.at + 1 } : EMPTY_QUEUE));
  const ui = active ? <ScanAllStatusBar key={at} folderPath={folders[at]!} onSettled={next} /> : null;
  return { ui };
}
