import { type MouseEvent, type ReactElement, useEffect, useState } from 'react';
import { Toaster } from 'sonner';
import { Spinner } from '../ui/spinner';

/** The one place where toasts appear; `notify` sends them here. */
export function AppToaster(): ReactElement {
  const dialogOpen = useModalDialogOpen();
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps presses from taking the focus
    <div className="contents" onMouseDown={keepFocus}>
      <Toaster
        className={dialogOpen ? 'dark' : 'dark cvo-toaster-center'}
        position="top-center"
        theme="dark"
        duration={6000}
        visibleToasts={3}
        expand={false}
        closeButton
        icons={{ loading: <Spinner /> }}
        toastOptions={{
          unstyled: true,
          classNames: {
            toast: 'toast',
            error: 'toast-error',
            success: 'toast-success',
            warning: 'toast-warning',
            info: 'toast-info',
            actionButton: 'btn btn-primary btn-sm',
            cancelButton: 'btn btn-secondary btn-sm',
          },
        }}
      />
    </div>
  );
}

/** The user may be typing, and toasts give the focus back only when the last one has gone. Their text can be selected. */
function keepFocus(event: MouseEvent): void {
  if ((event.target as Element).closest('button')) event.preventDefault();
}

export function useModalDialogOpen(): boolean {
  const [open, setOpen] = useState(isModalOpen);
  useEffect(() => {
    const look = () => setOpen(isModalOpen());
    look();
    const observer = new MutationObserver(look);
    // Dialogs are put right into the body. Hearing of every new tile too would slow scrolling down.
    observer.observe(document.body, { childList: true });
    observer.observe(document.documentElement, {
      subtree: true,
      attributeFilter: ['role', 'aria-modal', 'data-state'],
    });
    return () => observer.disconnect();
  }, []);
  return open;
}

/** Popovers call themselves dialogs, too, but float beside their button and leave the middle free. */
const OPEN_MODAL =
  ':is([role="dialog"], [role="alertdialog"], [aria-modal="true"])' +
  ':not([data-state="closed"], [data-radix-popper-content-wrapper] *)';

const isModalOpen = () => document.querySelector(OPEN_MODAL) !== null;
