import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { within } from '../../../../common/within';
import { unlockPortals } from '../../../lib/agencies/credentials';
import { ADOBE_UPLOAD_PAGE_URL } from '../../../lib/agencies/logins';
import { describeServerError } from '../../../lib/client/api';
import { useIsStepRunning } from '../../../lib/client/jobs-store';
import { useOneRequest } from '../../../lib/client/one-request';
import { desktopApi } from '../../../lib/shell/desktop';
import { translateErrorCode } from '../../../lib/text/i18n';
import { useLatest } from '../../../lib/view/use-latest';
import { ConfirmDialog } from '../../common/ConfirmDialog';
import { Button } from '../../ui/button';
import { FailureLine } from './login-buttons';

const PANEL_WAIT_MS = 30_000;

const openInBrowser = () => void window.open(ADOBE_UPLOAD_PAGE_URL, '_blank', 'noopener,noreferrer');

interface SftpInfoButtonProps {
  hasPortalLogin: boolean;
  /** The server opens the page with the login that it has. */
  save: () => Promise<void>;
}

/** Adobe makes the SFTP login itself, and shows it only on its own page. */
export function SftpInfoButton({ hasPortalLogin, save }: SftpInfoButtonProps): ReactElement {
  const { t } = useTranslation('settings');
  const [phase, setPhase] = useState<'idle' | 'reminding' | 'opening'>('idle');
  const [failure, setFailure] = useState<string>();
  const isSubmitting = useLatest(useIsStepRunning('adobe'));
  const request = useOneRequest();

  const open = async () => {
    const { openAdobeSftpPanel } = desktopApi();
    setPhase(openAdobeSftpPanel ? 'opening' : 'idle');
    if (!openAdobeSftpPanel) return openInBrowser();
    const signal = request.begin();
    try {
      await save();
      await unlockPortals(['adobe']);
      const { outcome } = await within(PANEL_WAIT_MS, openAdobeSftpPanel());
      if (outcome === 'timeout') throw new Error(t('credentials.adobe.showSftpInfoTimedOut'));
    } catch (reason) {
      if (signal.aborted) return;
      const error = translateErrorCode(describeServerError(reason, t), t).replace(/[.。]$/, '');
      setFailure(t('credentials.adobe.showSftpInfoOpenFailed', { error }));
      // A second sign-in could end the session of the run.
      if (!isSubmitting.current) openInBrowser();
    } finally {
      setPhase('idle');
    }
  };

  return (
    <>
      <span title={hasPortalLogin ? undefined : t('credentials.adobe.showSftpInfoTooltipDisabled')}>
        <Button
          busy={phase === 'opening'}
          disabled={!hasPortalLogin}
          onClick={() => {
            setFailure(undefined);
            setPhase('reminding');
          }}
        >
          {t('credentials.adobe.showSftpInfo')}
        </Button>
      </span>
      <FailureLine text={failure} />
      <ConfirmDialog
        open={phase === 'reminding'}
        hideCancel
        title={t('credentials.adobe.showSftpInfoReminderTitle')}
        description={t('credentials.adobe.showSftpInfoReminderDesc')}
        confirmLabel={t('credentials.adobe.showSftpInfoReminderConfirm')}
        onConfirm={() => void open()}
        onCancel={() => setPhase('idle')}
      />
    </>
  );
}
