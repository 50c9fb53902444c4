import { type ReactElement, useEffect, useState } from 'react';
import { Toaster } from 'sonner';
import { Spinner } from '../ui/spinner';

/** The one place where toasts appear; `notify` sends them here. */
export function AppToaster(): ReactElement {
  const dialogOpen = useModalDialogOpen();
  return (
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
  );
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
