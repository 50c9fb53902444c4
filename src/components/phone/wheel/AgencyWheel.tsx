import { ChevronDown, ChevronUp } from 'lucide-react';
import { type ReactElement, useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { AgencyId } from '../../../../common/agencies/agencies';
import { STATUS_TONE_CLASSES } from '../../deliveries/cards/UploadStatusLine';
import { cn } from '../../ui/cn';
import { isAtWork } from './action-status';
import { TaskStatusIcon } from './MobileActionButton';
import { useAgencyWheelGesture } from './wheel-gesture';
import { agencySlotStateLine, type WheelSlot } from './wheel-slots';

const AGENCY_SLOT_RAIL_COLORS: Record<WheelSlot['rail'], string> = {
  ready: 'bg-[#2a3350]',
  idle: 'bg-[#2a3350]/65',
  running: 'bg-[#193cb8] motion-safe:animate-pulse',
  done: 'bg-[#016630]',
  error: 'bg-[#c10007]',
};

const NAV_BUTTON = 'btn btn-secondary btn-sm absolute start-0 bottom-full z-10 not-focus-visible:sr-only';
const CHEVRON = 'pointer-events-none absolute start-2 size-3.5';

interface AgencyWheelProps {
  slots: readonly WheelSlot[];
  index: number;
  swipeHintVisible: boolean;
  onSelect: (index: number, bySwipe: boolean) => void;
  /** Only for a slot that is available. */
  onSubmit: (key: AgencyId) => void;
}

/** One agency at a time: a swipe brings the next, a tap sends the files to it. It is light in every theme. */
export function AgencyWheel({
  slots,
  index,
  swipeHintVisible,
  onSelect,
  onSubmit,
}: AgencyWheelProps): ReactElement {
  const { t } = useTranslation('workspace', { keyPrefix: 'mobile.selector' });
  const id = useId();
  const current = slots[index];
  // Told when the wheel turns, not whenever a count changes.
  const [told, setTold] = useState({ index, name: '' });
  if (told.index !== index) setTold({ index, name: current?.accessibleName ?? '' });
  const [isFirst, isLast] = [index === 0, index === slots.length - 1];
  const { ref, offset, dragging } = useAgencyWheelGesture({
    count: slots.length,
    index,
    onSelect,
    onActivate: () => current?.available && onSubmit(current.key),
  });
  return (
    <div className="wheel relative h-[70px] min-w-0 flex-1 rounded-lg">
      <button
        type="button"
        className={NAV_BUTTON}
        disabled={isFirst}
        onClick={() => onSelect(index - 1, false)}
      >
        {t('previous')}
      </button>
      <div
        ref={ref}
        role="listbox"
        tabIndex={0}
        aria-label={t('name')}
        aria-activedescendant={id + current?.key}
        className={cn(
          'h-full touch-none overflow-clip rounded-lg',
          dragging ? 'cursor-grabbing' : 'cursor-grab',
        )}
      >
        <div
          className={cn(
            !dragging && 'duration-280 ease-[cubic-bezier(.22,1,.36,1)] motion-safe:transition-transform',
          )}
          style={{ transform: `translateY(${-offset}px)` }}
        >
          {slots.map((slot) => (
            <AgencyWheelSlot
              key={slot.key}
              id={id + slot.key}
              slot={slot}
              selected={slot === current}
              hint={swipeHintVisible && slot === current ? t('hint') : undefined}
            />
          ))}
        </div>
      </div>
      <button
        type="button"
        className={NAV_BUTTON}
        disabled={isLast}
        onClick={() => onSelect(index + 1, false)}
      >
        {t('next')}
      </button>
      <ChevronUp aria-hidden className={cn(CHEVRON, 'top-5', isFirst ? 'opacity-15' : 'opacity-70')} />
      <ChevronDown aria-hidden className={cn(CHEVRON, 'bottom-5', isLast ? 'opacity-15' : 'opacity-70')} />
      <div className="pointer-events-none absolute inset-y-0 end-1.5 flex flex-col items-end justify-center gap-1.5">
        {slots.map((slot) => (
          <span
            key={slot.key}
            className={cn(
              'rounded-full',
              AGENCY_SLOT_RAIL_COLORS[slot.rail],
              slot === current ? 'h-[3px] w-2' : 'h-0.5 w-1',
            )}
          />
        ))}
      </div>
      <span aria-live="polite" className="sr-only">
        {told.name && t('selected', { name: told.name })}
      </span>
    </div>
  );
}

function AgencyWheelSlot(props: {
  id: string;
  slot: WheelSlot;
  selected: boolean;
  hint?: string;
}): ReactElement {
  const { id, slot, selected, hint } = props;
  const { t } = useTranslation();
  const state = agencySlotStateLine(slot, t);
  const summary = isAtWork(slot.status) ? undefined : slot.summary;
  const line = state ?? hint;
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: the list has the focus, and names its active option
    <div
      id={id}
      role="option"
      aria-selected={selected}
      aria-disabled={!slot.available}
      aria-label={slot.accessibleName}
      aria-describedby={state && `${id}-state`}
      title={summary?.text}
      className={cn(
        'wheel relative flex h-[70px] flex-col items-center justify-center px-5 text-center',
        !slot.available && 'text-[#56628d]!',
      )}
    >
      <span className="absolute start-2 top-1.5 flex">
        <TaskStatusIcon status={slot.status} />
      </span>
      <span className="drawn-text text-[20px]/6 font-bold tabular-nums" data-text={slot.figure} />
      <span className={cn('text-sm/4 font-medium', line ? 'line-clamp-1' : 'line-clamp-2')}>
        {slot.actionLabel}
      </span>
      {line && (
        <span
          id={`${id}-state`}
          className={cn(
            'drawn-text line-clamp-2 text-2xs/3',
            summary ? STATUS_TONE_CLASSES[summary.tone] : 'text-[#56628d]',
          )}
          data-text={line}
        />
      )}
    </div>
  );
}
