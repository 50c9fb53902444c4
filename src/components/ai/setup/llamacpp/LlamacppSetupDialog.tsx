import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { formatGigabytes } from '../../../../lib/ai/download-stream';
import { entryOrFirst, installedRuntimeName } from '../../../../lib/ai/llamacpp/catalogue';
import type { LlamacppRuntimeState } from '../../../../lib/ai/llamacpp/runtime';
import { Button } from '../../../ui/button';
import { SetupDialog } from '../SetupDialog';
import { RuntimeNotes } from './RuntimeNotes';

interface LlamacppSetupDialogProps {
  open: boolean;
  onClose: () => void;
  entryId: string;
  state: LlamacppRuntimeState;
  onInstalled?: () => void;
}

/** Downloads in one go what is missing of the runtime and of one model. */
export function LlamacppSetupDialog({
  open,
  onClose,
  entryId,
  state,
  onInstalled,
}: LlamacppSetupDialogProps): ReactElement | null {
  const { t } = useTranslation('ai');
  if (!open) return null;
  if (state.status?.available === false) {
    return (
      <SetupDialog
        mood="warning"
        title={t('llamacpp.setupTitle')}
        description={t('llamacpp.unavailable')}
        onClose={onClose}
        buttons={<Button onClick={onClose}>{t('common:button.close')}</Button>}
      />
    );
  }
  const entry = entryOrFirst(state.models, entryId);
  const runtime = installedRuntimeName(state.status);
  const isBusy = state.busy !== null;
  // The size of the runtime is not known before its build has been chosen, and small beside a model.
  const size = formatGigabytes(entry && !entry.installed ? entry.requiredBytes : 0);

  const download = async () => {
    const hasRuntime = runtime !== undefined || (await state.provisionRuntime());
    if (hasRuntime && entry && (entry.installed || (await state.downloadModel(entry.id)))) onInstalled?.();
  };

  const buttons =
    runtime && entry?.installed && !isBusy ? (
      <Button variant="primary" onClick={onClose}>
        {t('ollama.continue')}
      </Button>
    ) : (
      <>
        <Button onClick={isBusy ? state.cancel : onClose}>
          {t(isBusy ? 'llamacpp.cancel' : 'llamacpp.later')}
        </Button>
        <Button variant="primary" busy={isBusy} onClick={download}>
          {t('llamacpp.download')}
        </Button>
      </>
    );

  return (
    <SetupDialog
      mood={isBusy ? 'working' : 'download'}
      title={t('llamacpp.setupTitle')}
      description={t('llamacpp.setupDesc')}
      onClose={onClose}
      buttons={buttons}
    >
      <dl className="grid grid-cols-[1fr_auto] gap-y-1.5 rounded-md border px-3 py-2 [&>dd]:ps-4 [&>dd]:text-end">
        <dt>{t('llamacpp.runtimeLabel')}</dt>
        <dd className="text-muted-foreground">{runtime ?? t('llamacpp.notInstalled')}</dd>
        <dt>{entry?.label ?? entryId}</dt>
        <dd className="text-muted-foreground">{entry?.installed ? t('llamacpp.modelReady') : size}</dd>
        <dt className="border-t pt-1.5 font-semibold">{t('llamacpp.setupTotal')}</dt>
        <dd className="border-t pt-1.5 font-semibold">{size}</dd>
      </dl>
      <RuntimeNotes state={state} entry={entry} />
    </SetupDialog>
  );
}
