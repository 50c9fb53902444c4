import type { ComponentProps, ReactElement } from 'react';
import { cn } from './cn';
import { Spinner } from './spinner';
import { Tooltip } from './tooltip';

export type ButtonVariant = 'secondary' | 'primary' | 'destructive' | 'ghost';
export type ControlSize = 'sm' | 'md' | 'lg';

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: ButtonVariant;
  /** 24, 28 or 32 px high. */
  size?: ControlSize;
  /** Shows a spinner and takes no clicks. */
  busy?: boolean;
}

export function Button({
  variant = 'secondary',
  size = 'md',
  busy = false,
  disabled,
  className,
  children,
  ...rest
}: ButtonProps): ReactElement {
  return (
    <button
      type="button"
      className={cn('btn', `btn-${variant}`, size !== 'md' && `btn-${size}`, className)}
      disabled={disabled || busy}
      aria-busy={busy || undefined}
      {...rest}
    >
      {busy && <Spinner />}
      {children}
    </button>
  );
}

interface IconButtonProps extends Omit<ButtonProps, 'busy'> {
  /** What the button does: its accessible name and its tooltip. */
  label: string;
}

export function IconButton({
  label,
  variant = 'ghost',
  size = 'md',
  className,
  ...rest
}: IconButtonProps): ReactElement {
  return (
    <Tooltip content={label}>
      <button
        type="button"
        aria-label={label}
        className={cn('btn btn-icon', `btn-${variant}`, size !== 'md' && `btn-${size}`, className)}
        {...rest}
      />
    </Tooltip>
  );
}
