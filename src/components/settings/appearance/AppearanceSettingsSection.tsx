/*
 * Renders the appearance settings as three groups: the theme, the colours per content type, and
 * the thumbnails. A binder made from the section's props turns a setting's name into the value and
 * change handler that are spread onto a control, so values come in and changes go out as strings
 * through the same pair. The rows for colours and for quality put a draft from useDraft between
 * the control and that pair, while the segmented control and the selects pass a choice straight
 * on. The colour and style rows exist only while the theme, default included, is custom.
 */
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { settingOrDefault } from '../../../lib/settings/settings';
import { useDraft } from '../../common/draft';
import {
  type SectionProps,
  SettingsCard,
  SettingsRow,
  SettingsSectionHeading,
  settingBinder,
} from '../../common/setting-controls';
import { Segmented, Slider } from '../../ui/choices';
import { Select } from '../../ui/select';
import { resolveThemeStyle, THEME_STYLE_OPTION_GROUPS } from './theme-styles';

/** Named as on the badges, which are English in every language. */
const CONTENT_TYPE_COLORS = [
  ['folderColor', 'Default'],
  ['commercialColor', 'Commercial'],
  ['editorialColor', 'Editorial'],
  ['aiGeneratedColor', 'AI-Generated'],
  ['illustrationColor', 'Illustration'],
] as const;

export function AppearanceSettingsSection(section: SectionProps): ReactElement {
  const { t } = useTranslation('settings');
  const bind = settingBinder(section);
  // Bound ahead of the markup because its two halves are used apart: the select shows the value
  // through resolveThemeStyle, so a stored name without a preset shows as minimal, the same style
  // deriveCustomPalette falls back to. The stored name itself stays until the user picks another.
  const style = bind('themeCustomStyle');
  return (
    <>
      <SettingsCard>
        <SettingsRow title={t('appearance.theme')}>
          <Segmented
            {...bind('theme')}
            label={t('appearance.theme')}
            options={['light', 'dark', 'custom', 'system'].map((value) => ({
              value,
              label: t(`appearance.theme.${value}`),
            }))}
          />
        </SettingsRow>
        {settingOrDefault(section.settings, 'theme') === 'custom' && (
          <>
            <ColorSettingRow
              title={t('appearance.themeColour')}
              description={t('appearance.themeColour.desc')}
              {...bind('themeCustomColor')}
            />
            <SettingsRow title={t('appearance.themeStyle')} description={t('appearance.themeStyle.desc')}>
              <Select
                value={resolveThemeStyle(style.value)}
                onValueChange={style.onValueChange}
                label={t('appearance.themeStyle')}
                className="w-64"
                options={THEME_STYLE_OPTION_GROUPS.map(({ group, styles }) => ({
                  group: t(`appearance.themeStyle.group.${group}`),
                  options: styles.map((value) => ({
                    value,
                    label: t(`appearance.themeStyle.option.${value}`),
                  })),
                }))}
              />
            </SettingsRow>
          </>
        )}
      </SettingsCard>

      <SettingsSectionHeading title={t('appearance.contentTypeColors')} />
      <SettingsCard>
        {CONTENT_TYPE_COLORS.map(([key, title]) => (
          <ColorSettingRow key={key} title={title} {...bind(key)} />
        ))}
      </SettingsCard>

      <SettingsSectionHeading title={t('appearance.thumbnails')} />
      <SettingsCard>
        <QualityRow {...bind('thumbnailQuality')} />
        <SettingsRow title={t('appearance.previewSize')} description={t('appearance.previewSize.desc')}>
          <Select
            {...bind('previewSize')}
            label={t('appearance.previewSize')}
            className="w-24"
            options={['512', '1024', '2048'].map((value) => ({ value, label: value }))}
          />
        </SettingsRow>
      </SettingsCard>
    </>
  );
}

function QualityRow({
  value,
  onValueChange,
}: Pick<ColorSettingRowProps, 'value' | 'onValueChange'>): ReactElement {
  const { t } = useTranslation('settings');
  // The setting is a string and the slider works in numbers, so the draft is converted both ways:
  // '75' goes in as 75, and one step up reaches edit as '80'. The figure beside the slider is the
  // draft too, so both agree during a move.
  const { text, edit } = useDraft(value, onValueChange, { pace: 'steady' });
  return (
    <SettingsRow title={t('appearance.gridQuality')} description={t('appearance.gridQuality.desc')}>
      <div className="flex w-36">
        <Slider
          label={t('appearance.gridQuality')}
          min={50}
          max={100}
          step={5}
          value={Number(text)}
          onValueChange={(quality) => edit(String(quality))}
        />
      </div>
      <span className="w-7 text-end text-sm text-muted-foreground tabular-nums">{text}</span>
    </SettingsRow>
  );
}

/**
 * QualityRow borrows value and onValueChange from here, so changing the type of either reaches the
 * quality slider as well.
 */
interface ColorSettingRowProps {
  title: string;
  description?: string;
  /**
   * For the colour rows this is #rrggbb, the form a native colour input takes and gives back; it
   * shows black for a value it cannot read.
   */
  value: string;
  onValueChange: (color: string) => unknown;
}

/** The page follows while the colour is being picked. */
function ColorSettingRow({ title, description, value, onValueChange }: ColorSettingRowProps): ReactElement {
  const { text, edit } = useDraft(value, onValueChange, { pace: 'steady' });
  return (
    <SettingsRow title={title} description={description}>
      <code className="text-sm text-muted-foreground select-text">{text}</code>
      <input
        type="color"
        aria-label={title}
        className="h-6 w-10 rounded-md border bg-transparent"
        value={text}
        onChange={(event) => edit(event.target.value)}
      />
    </SettingsRow>
  );
}
