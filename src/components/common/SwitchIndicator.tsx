import type { ReactElement } from 'react';
import { cn } from '../ui/cn';

/** A picture of a switch, for menu entries that are switched as a whole. */
export function SwitchIndicator({ on }: { on: boolean }): ReactElement {
  return (
    <span
      aria-hidden
      className={cn(
        'flex h-3.5 w-6 flex-none items-center rounded-full px-0.5',
        on ? 'bg-primary' : 'bg-foreground/30',
      )}
    >
      <span className={cn('size-2.5 rounded-full bg-white transition-transform', on && 'translate-x-2.5')} />
    </span>
  );
}
