import { Lock, Minus, Plus, ZoomIn } from 'lucide-react';
import { type ReactElement, useEffect, useEffectEvent, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { Button, IconButton } from '../../ui/button';
import { Slider } from '../../ui/choices';
import { cn } from '../../ui/cn';
import { Popover } from '../../ui/popover';
import { Tooltip } from '../../ui/tooltip';
import { type RowSize, type RowSizeProps, useRowSize } from '../grid/row-size';

export interface SizeControlsProps extends RowSizeProps {
  /** Locked, but the window is too narrow for the locked count. */
  clamped?: boolean;
  onToggleLock?: () => void;
  /** Shows one button that opens them. */
  isFolded: boolean;
}

/** How many thumbnails stand in a row: more of them, or larger ones. */
export function SizeControls({ isFolded, ...props }: SizeControlsProps): ReactElement {
  const { t } = useTranslation('workspace');
  // Out here, so that closing the panel does not drop a change that waits to be applied.
  const size = useRowSize(props);
  if (!isFolded) return <SizeSteps {...props} size={size} />;

  const label = t('grid.size.thumbsPerRow', { count: size.count });
  const trigger = (
    <IconButton label={label}>
      <ZoomIn />
    </IconButton>
  );
  return (
    <Popover label={label} className="p-1" trigger={trigger}>
      <SizeSteps {...props} size={size} />
    </Popover>
  );
}

function SizeSteps({
  size,
  clamped = false,
  onToggleLock,
  ...props
}: Omit<SizeControlsProps, 'isFolded'> & { size: RowSize }): ReactElement {
  const { locked = false, lockedCount = 6, columns } = props;
  const { t } = useTranslation('workspace');
  const box = useWheelSteps(size.step);
  const label = t('grid.size.thumbsPerRow', { count: columns });

  return (
    <div ref={box} className="flex flex-none items-center gap-0.5">
      <IconButton size="sm" label={t('grid.size.smaller')} onClick={() => size.step(-1)}>
        <Minus />
      </IconButton>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: hears when the slider in it is let go */}
      <div
        className="flex w-20 px-1"
        onLostPointerCapture={size.release}
        onKeyUp={size.release}
        onBlur={size.release}
      >
        <Slider
          label={t('grid.size.thumbsPerRow', { count: size.count })}
          min={1}
          max={size.highest}
          value={size.sliderCount}
          onValueChange={size.drag}
        />
      </div>
      <IconButton size="sm" label={t('grid.size.larger')} onClick={() => size.step(1)}>
        <Plus />
      </IconButton>
      {columns > 0 && (
        <Tooltip content={t(lockHint(locked, clamped), { locked: lockedCount, shown: columns })}>
          <Button
            variant="ghost"
            size="sm"
            aria-label={label}
            aria-pressed={locked}
            className="min-w-8 gap-1 px-1.5 tabular-nums"
            onClick={onToggleLock}
          >
            {locked && <Lock className={cn('size-3', clamped && 'opacity-40')} />}
            {size.count}
          </Button>
        </Tooltip>
      )}
    </div>
  );
}

function lockHint(locked: boolean, clamped: boolean): string {
  if (!locked) return 'grid.size.lock';
  return clamped ? 'grid.size.tooNarrow' : 'grid.size.unlock';
}

/** React listens to the wheel passively, which lets the page scroll along. */
function useWheelSteps(step: (by: number) => void) {
  const box = useRef<HTMLDivElement>(null);
  const onWheel = useEffectEvent((event: WheelEvent) => {
    event.preventDefault();
    if (event.deltaY !== 0) step(event.deltaY < 0 ? 1 : -1);
  });
  useEffect(() => {
    const element = box.current;
    const listen = (event: WheelEvent) => onWheel(event);
    element?.addEventListener('wheel', listen, { passive: false });
    return () => element?.removeEventListener('wheel', listen);
  }, []);
  return box;
}
