import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { usePond5Actions } from '../../../processing/runs/untracked/pond5';
import type { CardInputs } from '../cards/UploadCard';
import { type AgencyActions, UntrackedAgencyCard } from './UntrackedAgencyCard';

export function Pond5Card({ inputs }: { inputs: CardInputs }): ReactElement {
  const { t } = useTranslation('operate');
  const pond5 = usePond5Actions(inputs);
  const worded = (key: string) => ({ label: t(`pond5.${key}`), hint: t(`pond5.hint.${key}`) });
  const actions: AgencyActions = [
    {
      id: 'run',
      ...worded('uploadAndApply'),
      count: pond5.countLabel,
      needsSelection: true,
      enabled: pond5.canUpload,
      run: pond5.uploadAndApply,
    },
    {
      id: 'applyOnly',
      ...worded('applyOnly'),
      needsSelection: true,
      enabled: pond5.canRun,
      run: pond5.applyCsv,
    },
    {
      id: 'selectReady',
      ...worded('selectReady'),
      needsSelection: false,
      enabled: true,
      run: pond5.selectReady,
    },
  ];
  return <UntrackedAgencyCard agency="pond5" run={pond5} actions={actions} inputs={inputs} />;
}
