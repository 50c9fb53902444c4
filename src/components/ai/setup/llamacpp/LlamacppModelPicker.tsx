import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { formatGigabytes } from '../../../../lib/ai/download-stream';
import { entryOrFirst, installedRuntimeName, visionModelsOnly } from '../../../../lib/ai/llamacpp/catalogue';
import type { LlamacppRuntimeState } from '../../../../lib/ai/llamacpp/runtime';
import { SettingField } from '../../../common/setting-controls';
import { Button } from '../../../ui/button';
import { Select } from '../../../ui/select';
import { Note } from '../field-parts';
import { RuntimeNotes } from './RuntimeNotes';

interface LlamacppModelPickerProps {
  /** An id of the catalogue. */
  model: string;
  onModelChange: (id: string) => void;
  showRuntimeControls: boolean;
  requireVision: boolean;
  state: LlamacppRuntimeState;
  locked: boolean;
}

export function LlamacppModelPicker({
  model,
  onModelChange,
  showRuntimeControls,
  requireVision,
  state,
  locked,
}: LlamacppModelPickerProps): ReactElement {
  const { t } = useTranslation('ai');
  const { status, busy } = state;
  const offered = visionModelsOnly(state.models, requireVision);
  const entry = entryOrFirst(offered, model);
  const options = offered.map(({ id, label, requiredBytes, installed }) => ({
    value: id,
    label: `${label} · ${formatGigabytes(requiredBytes)}${installed ? '' : ` · ${t('llamacpp.notDownloaded')}`}`,
  }));

  return (
    <>
      {showRuntimeControls && <RuntimeControls state={state} />}
      <SettingField label={t('provider.model')}>
        <Select
          label={t('provider.model')}
          value={entry?.id}
          onValueChange={onModelChange}
          options={options}
          disabled={locked}
        />
        <div className="mt-0.5 flex flex-wrap items-center gap-1.5">
          <span className="me-auto text-sm text-muted-foreground">
            {entry &&
              (entry.installed
                ? t('llamacpp.modelReady')
                : `${t('llamacpp.needs')} ${formatGigabytes(entry.requiredBytes)}`)}
            {entry?.installed && !entry.draftPresent && ` · ${t('llamacpp.noDrafter')}`}
          </span>
          {entry && !entry.installed && (
            <Button
              busy={busy === 'model'}
              disabled={busy !== null || !status?.runtimeInstalled}
              onClick={() => state.downloadModel(entry.id)}
            >
              {t('llamacpp.download')}
            </Button>
          )}
          {Boolean(status?.installedEntries.length) && (
            <Button disabled={busy !== null} onClick={state.deleteModels}>
              {t('llamacpp.deleteModels')}
            </Button>
          )}
        </div>
        <RuntimeNotes state={state} entry={entry} />
        {busy && <Note>{t('llamacpp.stopsWhenLeft')}</Note>}
      </SettingField>
    </>
  );
}

function RuntimeControls({ state }: { state: LlamacppRuntimeState }): ReactElement {
  const { t } = useTranslation('ai');
  const runtime = installedRuntimeName(state.status);
  const isBusy = state.busy !== null;
  return (
    <SettingField label={t('llamacpp.runtimeLabel')} description={t('llamacpp.runtimeDesc')}>
      <div className="flex flex-wrap items-center gap-1.5">
        <span className="me-auto">{runtime ?? t('llamacpp.notInstalled')}</span>
        <Button
          busy={state.busy === 'runtime'}
          disabled={isBusy || state.status?.available === false}
          onClick={state.provisionRuntime}
        >
          {t(runtime ? 'llamacpp.reinstall' : 'llamacpp.download')}
        </Button>
        {runtime && (
          <Button disabled={isBusy} onClick={state.deleteRuntime}>
            {t('llamacpp.deleteRuntime')}
          </Button>
        )}
      </div>
    </SettingField>
  );
}
