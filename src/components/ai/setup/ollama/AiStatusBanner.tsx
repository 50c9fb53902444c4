import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { OLLAMA_DOWNLOAD_PAGE, type OllamaStatusPhase } from '../../../../lib/ai/ollama/status';
import { Button } from '../../../ui/button';
import { SetupDialog } from '../SetupDialog';
import { AiModelDownloadDialog } from './AiModelDownloadDialog';

interface AiStatusBannerProps {
  state: OllamaStatusPhase;
  onDismiss: () => void;
  /** Asks for the status again. */
  onRetry: () => void;
}

/** The dialog for what is wrong with Ollama, if anything is. */
export function AiStatusBanner({ state, ...actions }: AiStatusBannerProps): ReactElement | null {
  if (state.phase === 'model_missing') return <AiModelDownloadDialog status={state.status} {...actions} />;
  if (state.phase === 'not_running' || state.phase === 'error')
    return <AiNotRunningDialog state={state} {...actions} />;
  return null;
}

function AiNotRunningDialog({ state, onDismiss, onRetry }: AiStatusBannerProps): ReactElement {
  const { t } = useTranslation('ai');
  return (
    <SetupDialog
      mood="warning"
      title={t('ollama.notRunning')}
      description={state.phase === 'error' ? state.message : t('ollama.notRunningDesc')}
      onClose={onDismiss}
      buttons={
        <>
          <Button onClick={onDismiss}>{t('ollama.dismiss')}</Button>
          <Button variant="primary" onClick={onRetry}>
            {t('ollama.retry')}
          </Button>
        </>
      }
    >
      <OllamaDownloadLink />
    </SetupDialog>
  );
}

export function OllamaDownloadLink(): ReactElement {
  const { t } = useTranslation('ai');
  return (
    <p>
      {t('ollama.download')}
      <a href={OLLAMA_DOWNLOAD_PAGE} target="_blank" rel="noopener noreferrer">
        {OLLAMA_DOWNLOAD_PAGE}
      </a>
    </p>
  );
}
