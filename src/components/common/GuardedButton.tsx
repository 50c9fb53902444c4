import { Square } from 'lucide-react';
import { type ReactElement, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TaskType } from '../../../common/jobs/jobs';
import { stopTask } from '../../processing/tasks/stopping';
import { Button, type ButtonProps } from '../ui/button';
import { dropRestOfDoubleClick } from '../ui/dialog';

const GUARD_MS = 2000;

/** The looks of the buttons that start work. */
export const START_BUTTON = 'min-w-25 text-xs font-semibold';
export const AI_START_BUTTON = `${START_BUTTON} [--primary:var(--color-purple-700)]`;
/** Of the square buttons beside them. */
export const SMALL_SIGN = '[--icon-size:14px]';

/** Rests for a moment after a click, so that a double click starts or stops nothing twice. */
export function GuardedButton({ onClick, disabled, ...rest }: ButtonProps): ReactElement {
  const [isResting, setResting] = useState(false);
  useEffect(() => {
    if (!isResting) return;
    const timer = setTimeout(setResting, GUARD_MS, false);
    return () => clearTimeout(timer);
  }, [isResting]);
  return (
    <Button
      {...rest}
      disabled={disabled || isResting}
      onClick={(event) => {
        // Its row may go with the click, and the next one come up in its place.
        dropRestOfDoubleClick();
        setResting(true);
        // A locked button loses the focus, and the keyboard would begin at the top of the window again.
        event.currentTarget.closest<HTMLElement>('[role="tabpanel"]')?.focus({ preventScroll: true });
        onClick?.(event);
      }}
    />
  );
}

/** Stops what runs of one type, and drops its queue. */
export function StopAllButton({
  type,
  onStop = stopTask,
}: {
  type: TaskType;
  onStop?: (type: TaskType) => void;
}): ReactElement {
  const { t } = useTranslation('operate');
  return (
    <GuardedButton size="sm" className="text-destructive" onClick={() => onStop(type)}>
      <Square aria-hidden className="size-2.5 fill-current" />
      {t('auto.stopAll')}
    </GuardedButton>
  );
}
