import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { PreflightResult } from '../../../../common/ai/readiness';
import { preflightCodeToMessage } from '../../../lib/ai/messages';
import { Button } from '../../ui/button';
import { OllamaDownloadLink } from './ollama/AiStatusBanner';
import { SetupDialog } from './SetupDialog';

interface Remedies {
  onPullModel: (model: string) => void;
  onDownloadLlamacpp: (entryId?: string) => void;
  onDownloadPinned: () => void;
  onRetryPinned: () => void;
}

export interface AiPreflightFailureDialogProps extends Remedies {
  failure: PreflightResult | null;
  onDismiss: () => void;
}

export function AiPreflightFailureDialog({
  failure,
  onDismiss,
  ...remedies
}: AiPreflightFailureDialogProps): ReactElement | null {
  const { t } = useTranslation('ai');
  if (!failure) return null;
  const { code, detail } = failure;
  const { key, values } = preflightCodeToMessage(code ?? 'network', detail);
  const remedy = remedyFor(failure, remedies);

  return (
    <SetupDialog
      mood="failed"
      title={t(titleKeyOf(code))}
      description={t(key, values)}
      onClose={onDismiss}
      buttons={
        <>
          <Button onClick={onDismiss}>{t('preflight.dismiss')}</Button>
          {remedy && (
            <Button variant="primary" onClick={() => remedy.run()}>
              {t(remedy.labelKey)}
            </Button>
          )}
        </>
      }
    >
      {code === 'not-installed' ? (
        <OllamaDownloadLink />
      ) : (
        code === 'llamacpp-path-unsupported' &&
        detail && (
          <>
            <p>{t('llamacpp.pathUnsupportedHint')}</p>
            <code className="rounded-md bg-muted p-2 font-mono text-sm break-all select-text">{detail}</code>
          </>
        )
      )}
    </SetupDialog>
  );
}

function titleKeyOf(code?: string): string {
  if (code === 'model-blind') return 'pipeline.visionModel';
  if (code === 'api-key-locked') return 'provider.apiKey';
  const isOllamaRunning = code === 'model-missing';
  return isOllamaRunning || code?.startsWith('llamacpp-') ? 'llamacpp.notReady' : 'ollama.notRunning';
}

function remedyFor({ code, detail }: PreflightResult, remedies: Remedies) {
  switch (code) {
    case 'model-missing':
      return detail ? { labelKey: 'preflight.pullModel', run: () => remedies.onPullModel(detail) } : null;
    case 'pinned-not-provisioned':
      return { labelKey: 'pinned.download', run: remedies.onDownloadPinned };
    case 'pinned-provision-failed':
      return { labelKey: 'pinned.downloadAgain', run: remedies.onRetryPinned };
    case 'llamacpp-not-provisioned':
      return { labelKey: 'llamacpp.downloadRuntime', run: () => remedies.onDownloadLlamacpp() };
    case 'llamacpp-model-missing':
      return { labelKey: 'llamacpp.downloadModel', run: () => remedies.onDownloadLlamacpp(detail) };
    default:
      return null;
  }
}
