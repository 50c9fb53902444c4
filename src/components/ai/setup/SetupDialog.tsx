import { CircleAlert, CircleCheck, Download, TriangleAlert } from 'lucide-react';
import type { ReactElement, ReactNode } from 'react';
import { Dialog, DialogBody, DialogFooter } from '../../ui/dialog';
import { Progress } from '../../ui/display';
import { Spinner } from '../../ui/spinner';

const ICONS = {
  download: <Download className="size-4 flex-none" aria-hidden />,
  working: <Spinner size={16} />,
  done: <CircleCheck className="size-4 flex-none text-success" aria-hidden />,
  warning: <TriangleAlert className="size-4 flex-none text-warning" aria-hidden />,
  failed: <CircleAlert className="size-4 flex-none text-destructive" aria-hidden />,
};

interface SetupDialogProps {
  /** While "working", only its buttons close it. */
  mood: keyof typeof ICONS;
  title: string;
  description?: string;
  onClose: () => void;
  buttons: ReactNode;
  children?: ReactNode;
}

/** The frame of the dialogs that get the AI ready. */
export function SetupDialog({
  mood,
  title,
  description,
  onClose,
  buttons,
  children,
}: SetupDialogProps): ReactElement {
  return (
    <Dialog
      open
      onClose={onClose}
      dismissible={mood !== 'working'}
      closeButton={false}
      title={
        <span className="flex items-center gap-2">
          {ICONS[mood]}
          {title}
        </span>
      }
      description={description && <span className="wrap-anywhere select-text">{description}</span>}
    >
      {children ? (
        <DialogBody className="flex flex-col gap-2">{children}</DialogBody>
      ) : (
        <div className="h-4" />
      )}
      <DialogFooter>{buttons}</DialogFooter>
    </Dialog>
  );
}

interface DownloadBarProps {
  label: string;
  /** From 0 to 1. The bar runs without a number until something has arrived. */
  share: number | null;
  note?: string;
}

export function DownloadBar({ label, share, note }: DownloadBarProps): ReactElement {
  return (
    <>
      <Progress label={label} value={share || null} />
      <div className="flex min-h-4 justify-between gap-3 text-sm text-muted-foreground">
        <span className="truncate">{note}</span>
        <span className="tabular-nums">{share ? `${Math.round(share * 100)}%` : ''}</span>
      </div>
    </>
  );
}
