import { CircleAlert, CircleCheck, Info, TriangleAlert } from 'lucide-react';
import type { ComponentProps, CSSProperties, ReactElement, ReactNode } from 'react';
import { cn } from './cn';

export type Tone = 'neutral' | 'accent' | 'success' | 'warning' | 'danger' | 'info';

interface BadgeProps extends ComponentProps<'span'> {
  tone?: Tone;
  /** A colour of the user's own (content types) in place of a tone. */
  color?: string;
}

export function Badge({ tone = 'neutral', color, className, style, ...rest }: BadgeProps): ReactElement {
  return (
    <span
      className={cn('badge', tone !== 'neutral' && `tone-${tone}`, className)}
      style={color ? ({ ...style, '--tone': color } as CSSProperties) : style}
      {...rest}
    />
  );
}

const NOTICE_ICONS = { info: Info, success: CircleCheck, warning: TriangleAlert, danger: CircleAlert };

interface NoticeProps {
  tone?: keyof typeof NOTICE_ICONS;
  className?: string;
  children: ReactNode;
}

/** A framed remark inside a panel or dialog. */
export function Notice({ tone = 'info', className, children }: NoticeProps): ReactElement {
  const Icon = NOTICE_ICONS[tone];
  return (
    <div className={cn('notice', `tone-${tone}`, className)}>
      <Icon aria-hidden />
      <div className="min-w-0">{children}</div>
    </div>
  );
}

interface ProgressProps {
  /** From 0 to 1; null while the end is not known. */
  value: number | null;
  /** Accessible name. */
  label: string;
  className?: string;
}

export function Progress({ value, label, className }: ProgressProps): ReactElement {
  const share = value === null ? null : Math.min(1, Math.max(0, value));
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={share === null ? undefined : Math.round(share * 100)}
      className={cn('progress', share === null && 'progress-unknown', className)}
    >
      <div className="progress-bar" style={share === null ? undefined : { width: `${share * 100}%` }} />
    </div>
  );
}

/** A scrolling box with the page's thin scroll bars; give it a height. Takes a ref, for virtual lists. */
export function ScrollArea({ className, ...rest }: ComponentProps<'div'>): ReactElement {
  const look = 'min-h-0 overflow-auto overscroll-contain focus-visible:-outline-offset-2';
  return <div data-scroll-area className={cn(look, className)} {...rest} />;
}

export function Separator({
  vertical = false,
  className,
}: {
  vertical?: boolean;
  className?: string;
}): ReactElement {
  return (
    <div
      aria-hidden
      className={cn('flex-none bg-border', vertical ? 'h-4 w-px' : 'h-px w-full', className)}
    />
  );
}

interface EmptyStateProps {
  icon?: ReactNode;
  title: ReactNode;
  description?: ReactNode;
  className?: string;
  /** Buttons that lead on. */
  children?: ReactNode;
}

/** What stands in a list or panel that has nothing to show. */
export function EmptyState({ icon, title, description, className, children }: EmptyStateProps): ReactElement {
  return (
    <div
      className={cn(
        'flex h-full flex-col items-center justify-center gap-1 p-6 text-center [&>svg]:mb-1 [&>svg]:size-6 [&>svg]:text-muted-foreground',
        className,
      )}
    >
      {icon}
      <div className="font-medium">{title}</div>
      {description && <div className="max-w-80 text-muted-foreground">{description}</div>}
      {children && <div className="mt-3 flex gap-2">{children}</div>}
    </div>
  );
}
