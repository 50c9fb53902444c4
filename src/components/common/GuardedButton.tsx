import { Square } from 'lucide-react';
import { type ReactElement, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TaskType } from '../../../common/jobs/jobs';
import { stopTask } from '../../processing/tasks/stopping';
import { Button, type ButtonProps } from '../ui/button';

const GUARD_MS = 2000;

/** The looks of the buttons that start work. */
export const START_BUTTON = 'min-w-25 text-xs font-semibold';
export const AI_START_BUTTON = `${START_BUTTON} [--primary:var(--color-purple-700)]`;

/** For a button that rests for a moment after a click, so that a double click starts or stops nothing twice. */
export function useRestAfterClick(): [isResting: boolean, beginRest: () => void] {
  const [rests, setRests] = useState(0);
  useEffect(() => {
    if (rests === 0) return;
    const timer = setTimeout(setRests, GUARD_MS, 0);
    return () => clearTimeout(timer);
  }, [rests]);
  return [rests > 0, () => setRests((count) => count + 1)];
}

export function GuardedButton({ onClick, disabled, ...rest }: ButtonProps): ReactElement {
  const [isResting, beginRest] = useRestAfterClick();
  return (
    <Button
      {...rest}
      disabled={disabled || isResting}
      onClick={(event) => {
        beginRest();
        onClick?.(event);
      }}
    />
  );
}

/** Stops what runs of one type, and drops its queue. */
export function StopAllButton({ type }: { type: TaskType }): ReactElement {
  const { t } = useTranslation('operate');
  return (
    <GuardedButton size="sm" className="text-destructive" onClick={() => stopTask(type)}>
      <Square aria-hidden className="size-2.5 fill-current" />
      {t('auto.stopAll')}
    </GuardedButton>
  );
}
