import { Minus, X } from 'lucide-react';
import { type ReactElement, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { dismissBanner, hideModal, useBulkSubmitProgress } from '../../processing/submit/bulk-progress';
import { IconButton } from '../ui/button';
import { Dialog, DialogBody } from '../ui/dialog';
import { Notice } from '../ui/display';
import { Spinner } from '../ui/spinner';

const BANNER_DISMISS_MS = 10_000;

export function BulkSubmitProgressModal(): ReactElement | null {
  const { t } = useTranslation('submission');
  const { isOpen, agencies } = useBulkSubmitProgress();
  // On the hide button, the focus would bring up its tooltip.
  const status = useRef<HTMLDivElement>(null);
  if (!isOpen || agencies.length === 0) return null;
  const title = t(`bulkProgress.title.${agencies.length > 1 ? 'multi' : agencies[0]}`);
  return (
    <Dialog
      open
      width={480}
      className="[&>.dialog-header]:pe-11"
      closeButton={false}
      title={title}
      initialFocus={status}
      onClose={hideModal}
    >
      <DialogBody>
        <div
          ref={status}
          tabIndex={-1}
          className="flex items-center gap-2 pb-2 text-muted-foreground outline-none"
        >
          <Spinner />
          {t('bulkProgress.body')}
        </div>
      </DialogBody>
      <IconButton
        label={t('bulkProgress.hideTooltip')}
        size="sm"
        className="absolute top-3 right-3"
        onClick={hideModal}
      >
        <Minus />
      </IconButton>
    </Dialog>
  );
}

export function BulkSubmitBanner(): ReactElement | null {
  const { t } = useTranslation('submission');
  const { errorBanner, timeoutBanner } = useBulkSubmitProgress();
  useEffect(() => {
    if (errorBanner === null && !timeoutBanner) return;
    const timer = setTimeout(dismissBanner, BANNER_DISMISS_MS);
    return () => clearTimeout(timer);
  }, [errorBanner, timeoutBanner]);

  const isError = errorBanner !== null;
  if (!isError && !timeoutBanner) return null;
  return (
    <div
      role={isError ? 'alert' : 'status'}
      className="pointer-events-auto fixed top-12 left-1/2 z-70 w-max max-w-[min(36rem,90vw)] -translate-x-1/2 rounded-md bg-background shadow-lg"
    >
      <Notice tone={isError ? 'danger' : 'warning'} className="pe-10 wrap-anywhere select-text">
        {isError ? errorBanner || t('bulkProgress.errorBanner') : t('bulkProgress.timeoutBanner')}
      </Notice>
      <IconButton
        label={t('bulkProgress.dismiss')}
        size="sm"
        className="absolute top-1 right-1"
        onClick={dismissBanner}
      >
        <X />
      </IconButton>
    </div>
  );
}
