import type { ReactElement, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { parseEndpoints } from '../../../../common/ai/endpoints';
import { aiSettingOrDefault, isSinglePass } from '../../../lib/ai/providers/setting-keys';
import type { SettingsMap } from '../../../lib/settings/settings';
import type { SectionProps } from '../../common/setting-controls';
import { cn } from '../../ui/cn';

/** Value and change handler of the control that shows an AI setting. */
export function aiSettingBinder({ settings, updateSetting }: SectionProps) {
  return (key: string) => ({
    value: aiSettingOrDefault(settings, key),
    onValueChange: (value: string) => updateSetting(key, value),
  });
}

const NOTE_COLORS = {
  plain: 'text-muted-foreground',
  warning: 'text-warning',
  error: 'text-destructive select-text',
};

/** A line under a field. */
export function Note({
  tone = 'plain',
  children,
}: {
  tone?: keyof typeof NOTE_COLORS;
  children: ReactNode;
}): ReactElement {
  return (
    <p
      role={tone === 'error' ? 'alert' : undefined}
      className={cn('text-xs wrap-anywhere whitespace-pre-line', NOTE_COLORS[tone])}
    >
      {tone === 'warning' && '⚠ '}
      {children}
    </p>
  );
}

export function EndpointNotes({ settings, urlKey }: { settings: SettingsMap; urlKey: string }): ReactElement {
  const { t } = useTranslation('ai');
  const areSeveral = parseEndpoints(aiSettingOrDefault(settings, urlKey)).length > 1;
  return (
    <>
      <Note>{t('provider.multiEndpointHint')}</Note>
      {areSeveral && !isSinglePass(settings) && (
        <Note tone="warning">{t('provider.multiEndpointParallelNote')}</Note>
      )}
    </>
  );
}
