import { type ReactElement, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { skipVersion } from '../../../lib/shell/update-feed';
import { DOWNLOAD_PAGE_URL, withoutScheme } from '../../../lib/shell/vendor-links';
import { MacPermissionNotice } from '../../common/MacPermissionNotice';
import { Button } from '../../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../../ui/dialog';

interface UpdateAvailableDialogProps {
  version: string;
  highlights: readonly string[];
  /** Empty where there is nothing to download. */
  downloadUrl: string;
  onDismiss: () => void;
}

export function UpdateAvailableDialog({
  version,
  highlights,
  downloadUrl,
  onDismiss,
}: UpdateAvailableDialogProps): ReactElement {
  const { t } = useTranslation('common');
  // A hasty Enter must not skip the version.
  const news = useRef<HTMLHeadingElement>(null);
  const skip = () => {
    skipVersion(version);
    onDismiss();
  };
  return (
    <Dialog open onClose={onDismiss} title={t('update.modalTitle', { version })} initialFocus={news}>
      <DialogBody className="flex flex-col gap-2">
        <h3 ref={news} tabIndex={-1} className="font-medium outline-none">
          {t('update.whatsNewHeading')}
        </h3>
        {highlights.length > 0 ? (
          <ul className="list-disc ps-4">
            {highlights.map((line) => (
              <li key={line}>{line}</li>
            ))}
          </ul>
        ) : (
          <p className="italic">{t('update.maintenanceReleaseFallback')}</p>
        )}
        {DOWNLOAD_PAGE_URL && (
          <a href={DOWNLOAD_PAGE_URL} target="_blank" rel="noreferrer" className="text-sm">
            {withoutScheme(DOWNLOAD_PAGE_URL)}
          </a>
        )}
        <MacPermissionNotice compact />
      </DialogBody>
      <DialogFooter>
        <Button onClick={skip}>{t('update.skipButton')}</Button>
        <Button
          variant="primary"
          disabled={!downloadUrl}
          onClick={() => window.open(downloadUrl, '_blank', 'noreferrer')}
        >
          {t('update.downloadButton')}
        </Button>
      </DialogFooter>
    </Dialog>
  );
}
