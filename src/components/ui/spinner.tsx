import { LoaderCircle } from 'lucide-react';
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
