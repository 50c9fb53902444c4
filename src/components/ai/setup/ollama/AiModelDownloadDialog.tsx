import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { OllamaSetupStatus } from '../../../../../common/ai/readiness';
import { shareDone } from '../../../../lib/ai/download-stream';
import { useModelPulls } from '../../../../lib/ai/ollama/pull';
import { Button } from '../../../ui/button';
import { DownloadBar, SetupDialog } from '../SetupDialog';

interface AiModelDownloadDialogProps {
  status: OllamaSetupStatus;
  onDismiss: () => void;
  /** Asks for the status again, which takes this dialog away. */
  onRetry: () => void;
}

/** Asks first, and then has Ollama download the models that it lacks. */
export function AiModelDownloadDialog({
  status,
  onDismiss,
  onRetry,
}: AiModelDownloadDialogProps): ReactElement {
  const { t } = useTranslation('ai');
  const { models, state, start } = useModelPulls(status);
  const leave = (key: string) => <Button onClick={onDismiss}>{t(key)}</Button>;
  const goOn = (key: string, onClick: () => void) => (
    <Button variant="primary" onClick={onClick}>
      {t(key)}
    </Button>
  );

  switch (state.view) {
    case 'confirm':
      return (
        <SetupDialog
          mood="download"
          title={t('ollama.pullConfirmTitle')}
          description={t('ollama.pullConfirmDesc')}
          onClose={onDismiss}
          buttons={
            <>
              {leave('ollama.pullLater')}
              {goOn('ollama.pullConfirm', start)}
            </>
          }
        >
          <ul className="rounded-md border px-2.5 py-1.5 font-mono text-sm">
            {models.map((model) => (
              <li key={model}>{model}</li>
            ))}
          </ul>
        </SetupDialog>
      );
    case 'pulling':
      return (
        <SetupDialog
          mood="working"
          title={t('ollama.downloading')}
          description={t('ollama.downloadingModel', { model: state.model })}
          onClose={onDismiss}
          buttons={leave('common:button.close')}
        >
          <DownloadBar label={state.model} share={shareDone(state.progress)} note={state.progress?.status} />
        </SetupDialog>
      );
    case 'done':
      return (
        <SetupDialog
          mood="done"
          title={t('ollama.modelReady')}
          description={t('ollama.modelReadyDesc')}
          onClose={onRetry}
          buttons={goOn('ollama.continue', onRetry)}
        />
      );
    case 'error':
      return (
        <SetupDialog
          mood="failed"
          title={t('ollama.downloadFailed')}
          description={state.error}
          onClose={onDismiss}
          buttons={
            <>
              {leave('ollama.dismiss')}
              {goOn('ollama.retry', onRetry)}
            </>
          }
        />
      );
  }
}
