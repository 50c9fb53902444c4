import { Check, LoaderCircle } from 'lucide-react';
import type { ReactElement } from 'react';
import { cn } from './cn';

/** With a label it is announced; without one it is decoration beside a text that says the same. */
export function Spinner({
  size = 14,
  label,
  className,
}: {
  size?: number;
  label?: string;
  className?: string;
}): ReactElement {
  return (
    <LoaderCircle
      size={size}
      className={cn('spinner', className)}
      {...(label ? { role: 'status', 'aria-label': label } : { 'aria-hidden': true })}
    />
  );
}

/**
 * That something is being saved, and that it was. The signs are hidden and never taken away: where anything leaves the
 * page, Chrome's "Undo" stops in the middle of what was typed meanwhile.
 */
export function SavingSigns({ status }: { status: string | undefined }): ReactElement {
  return (
    <>
      <Spinner className={cn(status !== 'saving' && 'hidden')} />
      <Check size={14} className={cn('flex-none text-success', status !== 'saved' && 'hidden')} aria-hidden />
    </>
  );
}
