import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { GPS_ZOOM_MAX, GPS_ZOOM_MIN } from '../../../common/library/gps-switches';
import { SETTINGS_DEFAULTS } from '../../../common/settings-defaults';
import { settingOrDefault } from '../../lib/settings/settings';
import { APP_VERSION } from '../../lib/shell/build-info';
import { canCheckForUpdates, useAutoUpdateCheck } from '../../lib/shell/update-feed';
import {
  DebouncedSettingInput,
  type SectionProps,
  SettingsCard,
  SettingsRow,
  SettingsSectionHeading,
  settingBinder,
} from '../common/setting-controls';
import { Switch } from '../ui/choices';
import { Select } from '../ui/select';
import { EditorialDateFormatField } from './EditorialDateFormatField';

const CREDITS = [
  ['defaultCopyright', 'general.copyright'],
  ['defaultCreator', 'general.creator'],
] as const;

export function GeneralSettingsSection(section: SectionProps): ReactElement {
  const { t } = useTranslation('settings');
  const bind = settingBinder(section);
  return (
    <>
      <SettingsCard>
        <SettingsRow title={t('general.language')}>
          <Select
            {...bind('language')}
            label={t('general.language')}
            className="w-48"
            options={[
              { value: 'en', label: t('general.language.en') },
              { value: 'zh-TW', label: t('general.language.zhTW') },
              { value: 'zh-CN', label: t('general.language.zhCN') },
            ]}
          />
        </SettingsRow>
        <SettingsRow title={t('general.importDuplicate')} description={t('general.importDuplicate.desc')}>
          <Select
            {...bind('importDuplicateAction')}
            label={t('general.importDuplicate')}
            className="w-48"
            options={['skip', 'rename', 'ask'].map((value) => ({
              value,
              label: t(`general.importDuplicate.${value}`),
            }))}
          />
        </SettingsRow>
      </SettingsCard>

      <SettingsSectionHeading title={t('general.metadataDefaults')} />
      <SettingsCard>
        {CREDITS.map(([key, text]) => (
          <SettingsRow key={key} title={t(text)} description={t(`${text}.desc`)}>
            <DebouncedSettingInput
              {...bind(key)}
              aria-label={t(text)}
              placeholder={t(`${text}.placeholder`)}
            />
          </SettingsRow>
        ))}
        <SettingsRow title={t('general.defaultCountry')} description={t('general.defaultCountry.desc')}>
          <DebouncedSettingInput
            {...bind('defaultCountry')}
            aria-label={t('general.defaultCountry')}
            placeholder={t('general.defaultCountry.placeholder')}
          />
        </SettingsRow>
        <EditorialDateFormatField {...section} />
        <SettingsRow title={t('general.gpsDetection')} description={t('general.gpsDetection.desc')}>
          <Switch
            label={t('general.gpsDetection')}
            checked={settingOrDefault(section.settings, 'gpsDetectionEnabled') !== 'false'}
            onCheckedChange={(on) => void section.updateSetting('gpsDetectionEnabled', String(on))}
          />
        </SettingsRow>
        {(['gpsLocationZoom', 'gpsKeywordsZoom'] as const).map((key) => (
          <SettingsRow key={key} title={t(`general.${key}`)} description={t(`general.${key}.desc`)}>
            <DebouncedSettingInput
              {...bind(key)}
              aria-label={t(`general.${key}`)}
              type="number"
              min={GPS_ZOOM_MIN}
              max={GPS_ZOOM_MAX}
              placeholder={SETTINGS_DEFAULTS[key]}
              className="w-16"
            />
          </SettingsRow>
        ))}
      </SettingsCard>

      <SettingsSectionHeading title={t('general.about')} />
      <SettingsCard>
        <SettingsRow title="Corvalo">
          <span className="text-muted-foreground select-text">
            {t('general.version', { version: APP_VERSION })}
          </span>
        </SettingsRow>
        {canCheckForUpdates() && <UpdateCheckRow />}
      </SettingsCard>

      <SettingsSectionHeading title={t('general.attribution')} />
      <div className="px-px text-sm text-muted-foreground">
        <Attribution name="GeoNames" url="https://www.geonames.org/">
          {t('general.attribution.geonames')}
        </Attribution>
        <Attribution name="OpenStreetMap" url="https://www.openstreetmap.org/copyright">
          {t('general.attribution.openstreetmap')}
        </Attribution>
      </div>
    </>
  );
}

function UpdateCheckRow(): ReactElement {
  const { t } = useTranslation('common');
  const [isOn, setOn] = useAutoUpdateCheck();
  return (
    <SettingsRow title={t('update.settingsLabel')} description={t('update.settingsHelper')}>
      <Switch label={t('update.settingsLabel')} checked={isOn} onCheckedChange={setOn} />
    </SettingsRow>
  );
}

function Attribution({ name, url, children }: { name: string; url: string; children: string }): ReactElement {
  return (
    <div>
      <a href={url} target="_blank" rel="noopener noreferrer" className="underline">
        {name}
      </a>
      {` · ${children}`}
    </div>
  );
}
