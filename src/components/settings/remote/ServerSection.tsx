import { useQueryClient } from '@tanstack/react-query';
import { type ReactElement, type ReactNode, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { storedPort } from '../../../../common/remote-access';
import { useDdns } from '../../../lib/settings/ddns';
import { settingOrDefault, settingsQuery } from '../../../lib/settings/settings';
import {
  DebouncedSettingInput,
  type SectionProps,
  SettingsCard,
  SettingsRow,
  SettingsSectionHeading,
  settingBinder,
  switchBinder,
} from '../../common/setting-controls';
import { Switch } from '../../ui/choices';
import { Notice } from '../../ui/display';
import { type RestartRequiredKey, restartDirtyState } from '../restart-required';
import type { Reach } from './AccessUrlRow';
import { AccessUrls } from './AccessUrls';
import { DdnsRow } from './DdnsRow';
import { RemotePasswordInput } from './RemotePasswordInput';

const USUAL_PORT = '5173';

export function ServerSection(section: SectionProps): ReactElement {
  const { settings } = section;
  const { t } = useTranslation('settings');
  const queryClient = useQueryClient();
  const bind = settingBinder(section);
  const bindSwitch = switchBinder(section);
  const ddns = useDdns();
  const { isDirty } = restartDirtyState(settings);

  /** Without a usable port in the settings, the one that this page came from is as good a guess as any. */
  const currentPort = window.location.port || USUAL_PORT;
  const reach: Reach = {
    protocol: settingOrDefault(settings, 'httpsEnabled') === '1' ? 'https' : 'http',
    port: String(storedPort(settingOrDefault(settings, 'remotePort')) ?? currentPort),
  };
  const password = bind('remotePassword');
  const passwordField = useRef<HTMLInputElement>(null);
  const requirePassword = bindSwitch('remoteAuthEnabled');
  const switchPassword = (on: boolean) => {
    // The click may have ended the typing of the password: the cache has it, this rendering has not.
    const latest = queryClient.getQueryData(settingsQuery.queryKey) ?? settings;
    // Without a password everybody would get in, and the switch would say otherwise.
    if (on && !settingOrDefault(latest, 'remotePassword')) passwordField.current?.focus();
    else requirePassword.onCheckedChange(on);
  };

  const untilRestart = (key: RestartRequiredKey, description: string): ReactNode =>
    isDirty(key) ? (
      <span role="status" className="text-destructive">
        {t('server.restartRequired')}
      </span>
    ) : (
      t(description)
    );

  return (
    <>
      <SettingsSectionHeading title={t('server.remoteAccess')} />
      <SettingsCard>
        <SettingsRow
          title={t('server.enableRemote')}
          description={untilRestart('remoteAccess', 'server.enableRemote.desc')}
        >
          <Switch {...bindSwitch('remoteAccess')} label={t('server.enableRemote')} />
        </SettingsRow>
        <SettingsRow title={t('server.port')} description={untilRestart('remotePort', 'server.port.desc')}>
          <DebouncedSettingInput
            {...bind('remotePort')}
            accepts={isPortOrEmpty}
            rejection={t('server.port.invalid')}
            aria-label={t('server.port')}
            inputMode="numeric"
            placeholder={currentPort}
            className="w-24"
          />
        </SettingsRow>
        <SettingsRow
          title={t('server.https')}
          description={untilRestart('httpsEnabled', 'server.https.desc')}
        >
          <Switch {...bindSwitch('httpsEnabled')} label={t('server.https')} />
        </SettingsRow>
        {ddns && <DdnsRow ddns={ddns} />}
        {bindSwitch('remoteAccess').checked && <AccessUrls reach={reach} ddns={ddns} />}
      </SettingsCard>

      <SettingsSectionHeading title={t('server.auth')} />
      {bindSwitch('remoteAccess').checked && !requirePassword.checked && (
        <Notice tone="warning" className="mb-2">
          {t('server.openToAll')}
        </Notice>
      )}
      <SettingsCard>
        <SettingsRow
          title={t('server.requirePassword')}
          description={t(password.value ? 'server.requirePassword.desc' : 'server.requirePassword.missing')}
        >
          <Switch
            label={t('server.requirePassword')}
            checked={requirePassword.checked}
            onCheckedChange={switchPassword}
          />
        </SettingsRow>
        <SettingsRow title={t('server.password')}>
          <RemotePasswordInput
            ref={passwordField}
            stored={password.value}
            isRequired={requirePassword.checked}
            onChange={password.onValueChange}
          />
        </SettingsRow>
      </SettingsCard>
    </>
  );
}

/** The installed program does not start with anything else. */
function isPortOrEmpty(text: string): boolean {
  return text === '' || (/^\d{1,5}$/.test(text) && storedPort(text) !== undefined);
}
