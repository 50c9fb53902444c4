import type { ComponentType, ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { AGENCIES, UNTRACKED_AGENCIES, type UntrackedAgency } from '../../../../common/agencies/agencies';
import { AGENCY_COLORS } from '../../../lib/agencies/agency-colors';
import { useListSetting, visibilityEntries } from '../../../lib/settings/list-setting';
import { DEPOSITPHOTOS_RUN_CONFIG } from '../../../processing/runs/untracked/depositphotos';
import { DREAMSTIME_RUN_CONFIG } from '../../../processing/runs/untracked/dreamstime';
import { useRunningAgencies } from '../../../processing/runs/untracked/untracked-run';
import { CardSectionDivider } from '../cards/CardSectionDivider';
import type { CardInputs } from '../cards/UploadCard';
import { Pond5Card } from './Pond5Card';
import { UploadApplyCard } from './UntrackedAgencyCard';

type Props = { inputs: CardInputs };

const CARDS: Record<UntrackedAgency, ComponentType<Props>> = {
  pond5: Pond5Card,
  dreamstime: ({ inputs }) => <UploadApplyCard config={DREAMSTIME_RUN_CONFIG} inputs={inputs} />,
  depositphotos: ({ inputs }) => <UploadApplyCard config={DEPOSITPHOTOS_RUN_CONFIG} inputs={inputs} />,
};

export function UntrackedAgencySection({ inputs }: Props): ReactElement {
  const { t } = useTranslation('operate');
  const [hidden, toggle] = useListSetting('operateHiddenUntrackedAgencies', UNTRACKED_AGENCIES);
  const running = useRunningAgencies();
  const visibility = visibilityEntries(UNTRACKED_AGENCIES, hidden, (agency) => running.includes(agency));
  return (
    <>
      <CardSectionDivider
        caption={t('pond5.noTracking')}
        texts="untracked.visibility"
        visibility={visibility}
        lookOf={(agency) => ({
          label: AGENCIES[agency].name,
          labelClass: 'uppercase',
          dot: AGENCY_COLORS[agency].dot,
        })}
        onToggle={toggle}
      />
      {visibility.entries.map(({ key, shown }) => {
        const Card = CARDS[key];
        return shown && <Card key={key} inputs={inputs} />;
      })}
    </>
  );
}
