import { type ReactElement, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  EDITORIAL_DATE_CODES,
  EDITORIAL_DATE_PRESETS,
  formatEditorialDatePattern,
  hasEditorialDateCode,
  resolveEditorialDatePattern,
} from '../../../common/library/editorial-date';
import { SETTINGS_DEFAULTS } from '../../../common/settings-defaults';
import { settingOrDefault } from '../../lib/settings/settings';
import { DebouncedSettingInput, type SectionProps, SettingsRow } from '../common/setting-controls';
import { Select } from '../ui/select';

const DEFAULT_PATTERN = SETTINGS_DEFAULTS.editorialDateFormat;
const CUSTOM = '__custom__';

/** A day of one digit in a month of two shows what each code does. */
const EDITORIAL_DATE_SAMPLE = new Date(2026, 9, 5);
const sampleOf = (pattern: string) => formatEditorialDatePattern(EDITORIAL_DATE_SAMPLE, pattern);

export function EditorialDateFormatField({ settings, updateSetting }: SectionProps): ReactElement {
  const { t } = useTranslation('settings', { keyPrefix: 'general' });
  const stored = settingOrDefault(settings, 'editorialDateFormat');
  const [wantsCustom, setWantsCustom] = useState(false);
  const isCustom = wantsCustom || !EDITORIAL_DATE_PRESETS.includes(stored);
  const isBlank = stored.trim() === '';
  const place =
    settingOrDefault(settings, 'defaultCountry').trim() || t('editorialDateFormat.sampleLocation');

  // The pattern field writes what is still waiting when it goes away; that must not undo the choice of a preset.
  const hasChosenPreset = useRef(false);
  const choose = (value: string) => {
    hasChosenPreset.current = value !== CUSTOM;
    setWantsCustom(value === CUSTOM);
    if (value !== CUSTOM) void updateSetting('editorialDateFormat', value);
  };
  const writePattern = async (pattern: string) => {
    if (hasChosenPreset.current) return;
    setWantsCustom(true);
    await updateSetting('editorialDateFormat', pattern);
  };

  const presets = EDITORIAL_DATE_PRESETS.map((value) => ({
    value,
    label:
      value === DEFAULT_PATTERN ? `${sampleOf(value)} ${t('editorialDateFormat.default')}` : sampleOf(value),
  }));
  const codes = EDITORIAL_DATE_CODES.map((code) => `${code} ${sampleOf(code)}`).join(' · ');

  return (
    <SettingsRow
      title={t('editorialDateFormat')}
      description={
        <>
          <p>{t('editorialDateFormat.desc')}</p>
          <p className="mt-1">
            {`${t('editorialDateFormat.example')} `}
            <b className="text-foreground">
              {sampleOf(resolveEditorialDatePattern(stored, DEFAULT_PATTERN))}
            </b>
            {` - ${place}: …`}
            {isBlank && ` ${t('editorialDateFormat.emptyDefault')}`}
          </p>
          {isCustom && <p>{`${t('editorialDateFormat.codes')} ${codes}`}</p>}
          {!isBlank && !hasEditorialDateCode(stored) && (
            <p className="text-warning">{t('editorialDateFormat.noCode')}</p>
          )}
        </>
      }
    >
      <div className="flex flex-col gap-1.5">
        <Select
          label={t('editorialDateFormat')}
          className="w-48"
          value={isCustom ? CUSTOM : stored}
          onValueChange={choose}
          options={[...presets, { value: CUSTOM, label: t('editorialDateFormat.custom') }]}
        />
        {isCustom && (
          <DebouncedSettingInput
            aria-label={t('editorialDateFormat.custom')}
            value={stored}
            onValueChange={writePattern}
            onEdit={() => {
              hasChosenPreset.current = false;
            }}
            placeholder={DEFAULT_PATTERN}
          />
        )}
      </div>
    </SettingsRow>
  );
}
