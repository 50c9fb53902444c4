import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../lib/shell/desktop';
import { ConfirmDialog } from '../common/ConfirmDialog';

interface RestartRequiredDialogProps {
  open: boolean;
  onClose: () => void;
}

/** Only the desktop window can restart the program; a browser can load the page again, and says so. */
export function RestartRequiredDialog({ open, onClose }: RestartRequiredDialogProps): ReactElement {
  const { t } = useTranslation('settings');
  const { restart } = desktopApi();
  return (
    <ConfirmDialog
      open={open}
      title={t('server.restartDialog.title')}
      description={t(restart ? 'server.restartDialog.body' : 'server.restartDialog.bodyDev')}
      confirmLabel={t('server.restartDialog.restartNow')}
      cancelLabel={t('server.restartDialog.cancel')}
      onConfirm={() => {
        if (restart) return restart();
        onClose();
        window.location.reload();
      }}
      onCancel={onClose}
    />
  );
}
