import { pageQueryClient } from '../../client/query-client';
import { settingsQuery } from '../../settings/settings';
import { isLocalProvider } from './presets';
import { type AiStep, aiSettingOrDefault, hasSeparateTextModel, STEP_KEYS } from './setting-keys';

/** The settings with the keys that AI work needs now; none for a model on this computer. */
export function cloudKeysInUse(): string[] {
  const settings = pageQueryClient()?.getQueryData(settingsQuery.queryKey) ?? {};
  const steps: AiStep[] = hasSeparateTextModel(settings) ? ['vision', 'extract'] : ['vision'];
  return steps
    .map((step) => STEP_KEYS[step])
    .filter(({ provider }) => !isLocalProvider(aiSettingOrDefault(settings, provider)))
    .map(({ apiKey, activeProviderKey }) => {
      const own = `${apiKey}:${settings[activeProviderKey]}`;
      return own in settings ? own : apiKey;
    });
}
