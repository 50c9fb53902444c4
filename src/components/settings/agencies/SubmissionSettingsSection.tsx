import type { ReactElement, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { SETTINGS_DEFAULTS, type SettingKey } from '../../../../common/settings-defaults';
import { AGENCY_COLORS, type AgencyColors } from '../../../lib/agencies/agency-colors';
import { settingOrDefault } from '../../../lib/settings/settings';
import { isMac } from '../../../lib/shell/desktop';
import {
  type SectionProps,
  SettingsCard,
  SettingsGroupCaption,
  SettingsRow,
  SettingsSectionHeading,
} from '../../common/setting-controls';
import { Switch } from '../../ui/choices';
import { cn } from '../../ui/cn';
import { MacPermissionCheck } from './MacPermissionCheck';
import { ReadyRules } from './ReadyRules';
import { SliderRow, type SliderRowProps } from './SliderRow';

/** The rules that all agencies share, then how files travel to each. */
export function SubmissionSettingsSection(section: SectionProps): ReactElement {
  const { t } = useTranslation('settings');
  const { switchOf } = bind(section);
  const autoSubmit = switchOf('submission_dryrun', { off: '1', otherwise: '0' });
  return (
    <>
      <section aria-label={t('submission.group.allAgencies')}>
        <SettingsSectionHeading title={t('submission.group.allAgencies')} titleColor="text-foreground" />
        <SettingsGroupCaption>{t('submission.group.submitting')}</SettingsGroupCaption>
        <SettingsCard>
          <SwitchRow
            text="submission.autoSubmit"
            ending={autoSubmit.checked ? 'descOn' : 'descOff'}
            {...autoSubmit}
          />
          <SwitchRow
            text="submission.autoSanitizeFilenames"
            {...switchOf('autoSanitizeFilenames', { on: '1', otherwise: '0' })}
          />
          {section.showAdvanced && (
            <SwitchRow
              text="submission.showBrowser"
              {...switchOf('submission_headless', { on: '0', otherwise: '1' })}
            />
          )}
        </SettingsCard>
        <ReadyRules {...section} />
        <SettingsGroupCaption>{t('submission.group.checkApproval')}</SettingsGroupCaption>
        <SettingsCard>
          <SwitchRow
            text="submission.approvalPageDialog"
            {...switchOf('approvalSkipPageDialog', { off: 'true', otherwise: 'false' })}
          />
        </SettingsCard>
        {isMac() && <MacPermissionCheck />}
      </section>
      <AgencyUploadSettings {...section} />
    </>
  );
}

function AgencyUploadSettings(section: SectionProps): ReactElement {
  const { t } = useTranslation('common');
  const { switchOf, sliderOf } = bind(section);
  const byWebsite = switchOf('adobeBrowserUpload');
  return (
    <>
      <AgencySettingsGroup title={t('agency.adobeStock')} colors={AGENCY_COLORS.adobe}>
        <SwitchRow text="submission.adobeBrowserUpload" {...byWebsite} />
        <div className="py-1.5 ps-3">
          <div className={cn('divide-y border-s-2', byWebsite.checked && 'text-muted-foreground')}>
            <SliderRow
              text="submission.adobeSftp"
              {...sliderOf('adobeMaxFtpUpload')}
              min={1}
              max={16}
              disabled={byWebsite.checked}
            />
            <SliderRow
              text="submission.adobeIngestDelay"
              {...sliderOf('adobeSftpIngestDelay')}
              min={0}
              max={120}
              step={5}
              unit="s"
              disabled={byWebsite.checked}
            />
          </div>
        </div>
      </AgencySettingsGroup>
      <AgencySettingsGroup title={t('agency.shutterStock')} colors={AGENCY_COLORS.shutterstock}>
        <SliderRow text="submission.shutterFtps" {...sliderOf('shutterstockMaxFtpUpload')} min={1} max={16} />
      </AgencySettingsGroup>
      <AgencySettingsGroup title={t('agency.gettyIstock')} colors={AGENCY_COLORS.getty}>
        <SwitchRow text="submission.gettyApiUpload" {...switchOf('gettyApiUpload')} />
        <SwitchRow text="submission.gettyKeywordSuggestions" {...switchOf('gettyKeywordSuggestions')} />
        <SliderRow
          text="submission.gettyEarlyExit"
          {...sliderOf('gettyEarlyExitMin')}
          min={1}
          max={30}
          unit=" m"
        />
        <SliderRow
          text="submission.gettyMaxWait"
          {...sliderOf('gettyMaxWaitMin')}
          min={5}
          max={180}
          step={5}
          unit=" m"
        />
      </AgencySettingsGroup>
      <AgencySettingsGroup title={t('agency.depositphotos')} colors={AGENCY_COLORS.depositphotos}>
        <SwitchRow text="submission.depositphotosPortalUpload" {...switchOf('depositphotosPortalUpload')} />
        <SliderRow
          text="submission.depositphotosFtp"
          {...sliderOf('depositphotosMaxFtpUpload')}
          min={1}
          max={40}
        />
      </AgencySettingsGroup>
    </>
  );
}

function AgencySettingsGroup(props: {
  title: string;
  colors: AgencyColors;
  children: ReactNode;
}): ReactElement {
  const { title, colors, children } = props;
  return (
    <section aria-label={title}>
      <SettingsSectionHeading title={title} dotColor={colors.dot} titleColor={colors.name} />
      <SettingsCard className={cn('border-l-3', colors.border)}>{children}</SettingsCard>
    </section>
  );
}

interface SwitchRowProps {
  /** The key of its title. That of its description has an ending more. */
  text: string;
  ending?: string;
  checked: boolean;
  onCheckedChange: (on: boolean) => void;
}

function SwitchRow({ text, ending = 'desc', ...control }: SwitchRowProps): ReactElement {
  const { t } = useTranslation('settings');
  return (
    <SettingsRow title={t(text)} description={t(`${text}.${ending}`)}>
      <Switch label={t(text)} {...control} />
    </SettingsRow>
  );
}

/** One stored text means on, or off. Every other means the opposite, for which `otherwise` is written. */
type Spelling = ({ on: string } | { off: string }) & { otherwise: string };

function bind({ settings, updateSetting }: SectionProps) {
  return {
    switchOf(key: SettingKey, spelling: Spelling = { on: 'true', otherwise: 'false' }) {
      const [text, meansOn] = 'on' in spelling ? [spelling.on, true] : [spelling.off, false];
      return {
        checked: (settingOrDefault(settings, key) === text) === meansOn,
        onCheckedChange: (on: boolean) => void updateSetting(key, on === meansOn ? text : spelling.otherwise),
      };
    },
    sliderOf(key: SettingKey): Pick<SliderRowProps, 'value' | 'onValueChange'> {
      const stored = Number.parseFloat(settingOrDefault(settings, key));
      return {
        value: Number.isFinite(stored) ? stored : Number(SETTINGS_DEFAULTS[key]),
        onValueChange: (value) => updateSetting(key, value),
      };
    },
  };
}
