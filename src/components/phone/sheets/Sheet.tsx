import { ArrowLeft, ChevronRight, type LucideIcon, X } from 'lucide-react';
import { type ReactElement, type ReactNode, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { useRoomForWindowButtons } from '../../shell/TitleBar';
import { Button, type ButtonProps } from '../../ui/button';
import { cn } from '../../ui/cn';
import { Dialog, oneClick } from '../../ui/dialog';

/** Without the tooltip of an `IconButton`, which a finger would leave standing. */
export function TouchIconButton({
  icon: Icon,
  label,
  className,
  ...rest
}: ButtonProps & { icon: LucideIcon; label: string }): ReactElement {
  return (
    <Button variant="ghost" aria-label={label} title={label} className={cn('btn-icon', className)} {...rest}>
      <Icon aria-hidden />
    </Button>
  );
}

interface SheetProps {
  title: string;
  /** In place of the title, which stays the dialog's name. */
  heading?: ReactNode;
  /** At the end of the heading's line. */
  actions?: ReactNode;
  className?: string;
  onBack?: () => void;
  onClose: () => void;
  children: ReactNode;
}

/** Rises from the bottom, and is open for as long as it is rendered. */
export function Sheet({ className = 'sheet', actions, ...props }: SheetProps): ReactElement {
  const { t } = useTranslation('common');
  const close = <TouchIconButton icon={X} label={t('button.close')} onClick={props.onClose} />;
  return (
    <Frame
      {...props}
      className={className}
      actions={
        <>
          {actions}
          {close}
        </>
      }
    />
  );
}

/** Covers the whole screen. Escape does what its back button does. */
export function FullPage({
  onBack,
  onClose = onBack,
  ...props
}: Omit<SheetProps, 'onClose'> & { onClose?: () => void }): ReactElement {
  const className = cn(
    'full-screen app-no-drag bg-background',
    useRoomForWindowButtons() && '[&>header]:ps-20',
  );
  return <Frame {...props} className={className} onBack={onBack} onClose={() => onClose?.()} />;
}

function Frame({ title, heading, actions, className, onBack, onClose, children }: SheetProps): ReactElement {
  const { t } = useTranslation('workspace');
  // It takes the focus: a field would call up the keyboard.
  const header = useRef<HTMLElement>(null);
  return (
    <Dialog
      open
      hideHeader
      closeButton={false}
      title={title}
      className={className}
      initialFocus={header}
      onClose={onClose}
    >
      <header
        ref={header}
        tabIndex={-1}
        className={cn(
          'flex h-13 flex-none items-center gap-1 border-b pe-1.5 outline-none',
          onBack ? 'ps-1.5' : 'ps-4',
        )}
      >
        {onBack && <TouchIconButton icon={ArrowLeft} label={t('mobile.back')} onClick={onBack} />}
        <div className="min-w-0 flex-1 truncate text-lg font-semibold">{heading ?? title}</div>
        {actions}
      </header>
      {children}
    </Dialog>
  );
}

/** A line of a list that leads somewhere. */
export function ListRow({
  icon,
  label,
  onClick,
}: {
  icon: ReactNode;
  label: string;
  onClick: () => void;
}): ReactElement {
  return (
    <button
      type="button"
      className="flex h-13 w-full flex-none items-center gap-3 border-b px-4 text-start active:bg-accent"
      onClick={oneClick(onClick)}
    >
      {icon}
      <span className="min-w-0 flex-1 truncate">{label}</span>
      <ChevronRight aria-hidden size={18} className="text-muted-foreground" />
    </button>
  );
}
