import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { shareDone } from '../../../../lib/ai/download-stream';
import { pinnedOllamaSizeHint, usePinnedDownload } from '../../../../lib/ai/ollama/pinned';
import { Button } from '../../../ui/button';
import { DownloadBar, SetupDialog } from '../SetupDialog';

interface PinnedOllamaDownloadDialogProps {
  open: boolean;
  onClose: () => void;
  onProvisioned?: () => void;
}

const STEP_TITLES = {
  download: 'pinned.downloading',
  verify: 'pinned.verifying',
  extract: 'pinned.extracting',
};

/** Begins with its question each time. Closing it ends the download. */
export function PinnedOllamaDownloadDialog({
  open,
  ...rest
}: PinnedOllamaDownloadDialogProps): ReactElement | null {
  return open ? <OpenDialog {...rest} /> : null;
}

function OpenDialog({ onClose, onProvisioned }: Omit<PinnedOllamaDownloadDialogProps, 'open'>): ReactElement {
  const { t } = useTranslation('ai');
  const { state, start } = usePinnedDownload(onProvisioned);
  const size = pinnedOllamaSizeHint();
  const dismissOrStart = (label: string) => (
    <>
      <Button onClick={onClose}>{t('ollama.dismiss')}</Button>
      <Button variant="primary" onClick={start}>
        {label}
      </Button>
    </>
  );

  switch (state.view) {
    case 'confirm':
      return (
        <SetupDialog
          mood="download"
          title={t('pinned.confirmTitle')}
          description={t('pinned.confirmDesc', { size })}
          onClose={onClose}
          buttons={dismissOrStart(`${t('pinned.download')} (${size})`)}
        />
      );
    case 'downloading': {
      const title = t(STEP_TITLES[state.progress?.status ?? 'download']);
      return (
        <SetupDialog
          mood="working"
          title={title}
          description={t('pinned.downloadingDesc')}
          onClose={onClose}
          buttons={<Button onClick={onClose}>{t('common:button.cancel')}</Button>}
        >
          <DownloadBar label={title} share={shareDone(state.progress)} />
        </SetupDialog>
      );
    }
    case 'done':
      return (
        <SetupDialog
          mood="done"
          title={t('pinned.readyTitle')}
          description={t('pinned.readyDesc')}
          onClose={onClose}
          buttons={
            <Button variant="primary" onClick={onClose}>
              {t('ollama.continue')}
            </Button>
          }
        />
      );
    case 'error':
      return (
        <SetupDialog
          mood="failed"
          title={t('pinned.downloadFailed')}
          description={state.error}
          onClose={onClose}
          buttons={dismissOrStart(t('ollama.retry'))}
        />
      );
  }
}
