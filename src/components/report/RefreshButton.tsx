import { type ReactElement, useEffect, useRef, useState } from 'react';
import { useLatest } from '../../lib/view/use-latest';
import { Button } from '../ui/button';
import { cn } from '../ui/cn';
import { Tooltip } from '../ui/tooltip';

const LONG_PRESS_MS = 2000;

interface RefreshButtonProps {
  autoRefresh: boolean;
  onShortPress(): void;
  onLongPress(): void;
}

/** Acts on pointer and keys alone: with a click handler beside them, Enter and Space would count twice. */
export function RefreshButton({ autoRefresh, onShortPress, onLongPress }: RefreshButtonProps): ReactElement {
  const [isHolding, setHolding] = useState(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const longPress = useLatest(onLongPress);
  useEffect(() => () => clearTimeout(timer.current), []);

  const cancel = () => {
    clearTimeout(timer.current);
    timer.current = undefined;
    setHolding(false);
  };
  const press = () => {
    if (timer.current !== undefined) return;
    setHolding(true);
    timer.current = setTimeout(() => {
      cancel();
      longPress.current();
    }, LONG_PRESS_MS);
  };
  const release = () => {
    if (timer.current === undefined) return;
    cancel();
    onShortPress();
  };

  return (
    <Tooltip
      content={
        autoRefresh ? 'Auto-refresh ON — long-press to turn off' : 'Auto-refresh OFF — long-press to turn on'
      }
    >
      <Button
        size="sm"
        className="relative touch-manipulation overflow-hidden select-none"
        aria-label={
          autoRefresh
            ? 'Refresh. Auto-refresh is on; long-press to turn off.'
            : 'Refresh. Long-press to turn auto-refresh on.'
        }
        aria-pressed={autoRefresh}
        onPointerDown={(event) => {
          if (event.button !== 0) return;
          event.currentTarget.setPointerCapture?.(event.pointerId);
          press();
        }}
        onPointerUp={release}
        onPointerCancel={cancel}
        onPointerLeave={cancel}
        onBlur={cancel}
        onKeyDown={({ key, repeat }) => {
          if (repeat) return;
          if (key === 'Enter') onShortPress();
          if (key === ' ') press();
        }}
        onKeyUp={({ key }) => key === ' ' && release()}
      >
        <span
          className={cn('absolute inset-y-0 start-0', autoRefresh ? 'bg-emerald-500/25' : 'bg-indigo-500/25')}
          style={isHolding ? { width: '100%', transition: `width ${LONG_PRESS_MS}ms linear` } : { width: 0 }}
        />
        {autoRefresh && <span className="size-1.5 rounded-full bg-emerald-500" />}
        {autoRefresh ? 'Refresh · Auto' : 'Refresh'}
      </Button>
    </Tooltip>
  );
}
