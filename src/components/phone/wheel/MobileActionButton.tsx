import { Check, type LucideIcon, X } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { cn } from '../../ui/cn';
import { Spinner } from '../../ui/spinner';
import { type ActionStatus, isAtWork } from './action-status';

interface MobileActionButtonProps {
  icon: LucideIcon;
  label: string;
  status?: ActionStatus;
  /** The progress while it runs. */
  detail?: string | null;
  disabled?: boolean;
  allowClickWhileRunning?: boolean;
  square?: boolean;
  onClick: () => void;
}

export function MobileActionButton(props: MobileActionButtonProps): ReactElement {
  const {
    icon: Icon,
    label,
    status = 'idle',
    detail,
    disabled,
    allowClickWhileRunning,
    square,
    onClick,
  } = props;
  const { t } = useTranslation('common');
  return (
    <button
      type="button"
      disabled={disabled || (status === 'running' && !allowClickWhileRunning)}
      className={cn(
        'relative flex h-[70px] min-w-0 flex-col items-center justify-center gap-1 overflow-hidden rounded-lg border bg-card text-xs font-medium active:bg-accent disabled:opacity-50',
        square ? 'w-[52px] flex-none' : 'flex-1 px-2',
      )}
      onClick={onClick}
    >
      <Icon aria-hidden size={20} className="flex-none" />
      <span className="line-clamp-2 leading-3.5">{label}</span>
      {isAtWork(status) && (
        <span className="max-w-full flex-none truncate text-2xs/3 text-muted-foreground">
          {(status === 'running' && detail) || t(`status.${status}`)}
        </span>
      )}
      <span className="absolute end-1 top-1 flex">
        <TaskStatusIcon status={status} />
      </span>
    </button>
  );
}

export function TaskStatusIcon({ status }: { status: ActionStatus }): ReactElement | null {
  if (isAtWork(status)) return <Spinner size={12} />;
  if (status === 'done') return <Check aria-hidden size={12} className="text-success" />;
  return status === 'error' ? <X aria-hidden size={12} className="text-destructive" /> : null;
}
