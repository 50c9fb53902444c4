import { Plus } from 'lucide-react';
import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type DestinationView, PROTOCOL_WORD } from '../../../../common/agencies/deliveries/destinations';
import { useFtpDestinations } from '../../../lib/agencies/deliveries/destinations';
import { settingOrDefault } from '../../../lib/settings/settings';
import {
  type SectionProps,
  SettingsCard,
  SettingsRow,
  SettingsSectionHeading,
} from '../../common/setting-controls';
import { Button } from '../../ui/button';
import { Badge } from '../../ui/display';
import { FtpDestinationDeleteDialog } from './FtpDestinationDeleteDialog';
import { NumberSlider } from './FtpDestinationFields';
import { FtpDestinationForm } from './FtpDestinationForm';

const MAX_RUNS = { min: 1, max: 10, usual: 3 };

export function FtpSettingsSection({ settings, updateSetting }: SectionProps): ReactElement {
  const { t } = useTranslation('settings');
  const stored = Number.parseInt(settingOrDefault(settings, 'ftpDestMaxRuns'), 10);
  const maxRuns = Number.isNaN(stored)
    ? MAX_RUNS.usual
    : Math.min(MAX_RUNS.max, Math.max(MAX_RUNS.min, stored));
  return (
    <>
      <SettingsSectionHeading title={t('ftp.destinations.title')} />
      <FtpDestinationsCard />
      <SettingsSectionHeading title={t('ftp.uploading.title')} />
      <SettingsCard>
        <SettingsRow title={t('ftp.uploading.maxRuns')} description={t('ftp.uploading.maxRuns.desc')}>
          <NumberSlider
            label={t('ftp.uploading.maxRuns')}
            min={MAX_RUNS.min}
            max={MAX_RUNS.max}
            value={maxRuns}
            onValueChange={(value) => void updateSetting('ftpDestMaxRuns', String(value))}
          />
        </SettingsRow>
      </SettingsCard>
      <p className="mt-3 text-xs text-muted-foreground">{t('ftp.storedLocally')}</p>
    </>
  );
}

function FtpDestinationsCard(): ReactElement {
  const { t } = useTranslation('settings');
  const { destinations, isLoaded } = useFtpDestinations();
  const [open, setOpen] = useState<DestinationView | 'new' | null>(null);
  const [toDelete, setToDelete] = useState<DestinationView | null>(null);
  const openId = open === 'new' ? undefined : open?.id;
  const form = (destination?: DestinationView) => (
    <FtpDestinationForm
      key={destination?.id ?? 'new'}
      destination={destination}
      list={destinations}
      // A slow save must not bring back a form that was left meanwhile.
      onSaved={(saved) => setOpen((now) => (now === open ? saved : now))}
      onClose={() => setOpen(null)}
      onDelete={setToDelete}
    />
  );

  return (
    <SettingsCard>
      <p className="px-3 py-2 text-xs text-muted-foreground">{t('ftp.destinations.note')}</p>
      {isLoaded && destinations.length === 0 && !open && (
        <p className="px-3 py-3 text-muted-foreground">{t('ftp.destinations.empty')}</p>
      )}
      {destinations.map((destination) => (
        <div key={destination.id}>
          <DestinationRow
            destination={destination}
            onEdit={destination.id === openId ? undefined : () => setOpen(destination)}
          />
          {destination.id === openId && form(destination)}
        </div>
      ))}
      {/* Also one that the list does not have yet, or has no longer. */}
      {open && !destinations.some(({ id }) => id === openId) && form(open === 'new' ? undefined : open)}
      {!open && (
        <div className="px-3 py-2">
          <Button onClick={() => setOpen('new')}>
            <Plus aria-hidden />
            {t('ftp.destinations.add')}
          </Button>
        </div>
      )}
      {toDelete && (
        <FtpDestinationDeleteDialog
          destination={toDelete}
          onCancel={() => setToDelete(null)}
          onDeleted={() => {
            setToDelete(null);
            setOpen(null);
          }}
        />
      )}
    </SettingsCard>
  );
}

function DestinationRow({
  destination,
  onEdit,
}: {
  destination: DestinationView;
  onEdit?: () => void;
}): ReactElement {
  const { t } = useTranslation('settings');
  const { name, protocol, host, port, username, parallelUploads: n } = destination;
  return (
    <div className="flex min-h-11 items-center gap-3 px-3 py-2">
      <Badge className="w-11 flex-none justify-center">{PROTOCOL_WORD[protocol]}</Badge>
      <div className="min-w-0 flex-1">
        <div className="truncate font-medium" title={name}>
          {name}
        </div>
        <div className="truncate text-xs text-muted-foreground">
          {t('ftp.destinations.rowLine', { host, port, username, n })}
        </div>
      </div>
      {onEdit && (
        <Button aria-label={t('ftp.form.editTitle', { name })} onClick={onEdit}>
          {t('ftp.destinations.edit')}
        </Button>
      )}
    </div>
  );
}
