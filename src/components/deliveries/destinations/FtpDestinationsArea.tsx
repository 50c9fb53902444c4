import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { FTP_DESTINATION_COLORS } from '../../../lib/agencies/agency-colors';
import { useFtpDestinations } from '../../../lib/agencies/deliveries/destinations';
import { useHiddenFtpDestinations } from '../../../processing/runs/destinations/use-destination-run';
import { CardSectionDivider } from '../cards/CardSectionDivider';
import type { CardInputs } from '../cards/UploadCard';
import { FtpDestinationCard } from './FtpDestinationCard';

export function FtpDestinationsArea({ inputs }: { inputs: CardInputs }): ReactElement | null {
  const { t } = useTranslation('operate');
  const { destinations } = useFtpDestinations();
  const { visibility, toggle } = useHiddenFtpDestinations(destinations);
  if (destinations.length === 0) return null;
  const lookOf = (id: string) => {
    const label = destinations.find((destination) => destination.id === id)?.name || id;
    return { label, title: label, dot: FTP_DESTINATION_COLORS.dot };
  };
  return (
    <>
      <CardSectionDivider
        caption={t('ftpDestinations.area.caption')}
        texts="ftpDestinations.area"
        visibility={visibility}
        lookOf={lookOf}
        onToggle={toggle}
      />
      {destinations
        .filter((_, at) => visibility.entries[at]?.shown)
        .map((destination) => (
          <FtpDestinationCard key={destination.id} destination={destination} inputs={inputs} />
        ))}
    </>
  );
}
