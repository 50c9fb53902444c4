import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { LlamacppModel } from '../../../../../common/ai/llamacpp';
import { shareDone } from '../../../../lib/ai/download-stream';
import { exceedsVram } from '../../../../lib/ai/llamacpp/catalogue';
import { BATCH_ACTIVE, type LlamacppRuntimeState } from '../../../../lib/ai/llamacpp/runtime';
import { Progress } from '../../../ui/display';
import { Note } from '../field-parts';

const PHASE_TEXTS = {
  detect: 'llamacpp.detecting',
  download: 'pinned.downloading',
  verify: 'pinned.verifying',
  extract: 'pinned.extracting',
  confirm: 'llamacpp.confirming',
};

/** How far a download is, whether the model fits, and what has failed. */
export function RuntimeNotes({
  state,
  entry,
}: {
  state: LlamacppRuntimeState;
  entry?: LlamacppModel;
}): ReactElement {
  const { t } = useTranslation('ai');
  const { busy, progress, status, error } = state;
  const share = shareDone(progress);
  const phase = t(PHASE_TEXTS[progress?.phase ?? 'download']);
  const percent = share !== null && `${Math.floor(share * 100)}%`;
  return (
    <>
      {busy && (
        <>
          <Progress label={phase} value={share} />
          <Note>{[phase, progress?.file, percent].filter(Boolean).join(' · ')}</Note>
        </>
      )}
      {exceedsVram(status, entry) && <Note tone="warning">{t('llamacpp.vramWarning')}</Note>}
      {error && <Note tone="error">{error === BATCH_ACTIVE ? t('llamacpp.batchActive') : error}</Note>}
    </>
  );
}
