import { type ReactElement, useEffect } from 'react';
import { useLatest } from '../../../../lib/view/use-latest';
import { Progress } from '../../../ui/display';
import { useScanAllStream } from './scan-all-stream';
import { ScanCount, ScanDetails, ScanIcon, scanShare, useScanHeadline } from './scan-progress';

interface ScanAllStatusBarProps {
  folderPath: string;
  /** Once the outcome could be read. */
  onSettled: () => void;
}

const SETTLE_DELAY_MS = 600;

/** Reads everything below a new folder, with a thin strip to tell of it. */
export function ScanAllStatusBar({ folderPath, onSettled }: ScanAllStatusBarProps): ReactElement {
  const state = useScanAllStream(folderPath, { isNew: true });
  const headline = useScanHeadline(state);
  const isOver = state.done || state.failed;

  const latest = useLatest(onSettled);
  useEffect(() => {
    if (!isOver) return;
    const timer = setTimeout(() => latest.current(), SETTLE_DELAY_MS);
    return () => clearTimeout(timer);
  }, [isOver]);

  return (
    <div role="status" className="border-t bg-controls text-sm" title={folderPath}>
      <div className="flex h-7 items-center gap-3 px-3">
        <ScanIcon state={state} />
        <span>{headline}</span>
        {state.total > 0 && <ScanCount state={state} />}
        <ScanDetails state={state} />
      </div>
      {state.total > 0 && <Progress value={scanShare(state)} label={headline} className="h-0.5" />}
    </div>
  );
}
