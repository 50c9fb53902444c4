import { useEffect, useState } from 'react';
import type { Settings, SettingsMap } from '../../settings/settings';
import { useLatest } from '../../view/use-latest';
import {
  activeProviderKeyOf,
  apiKeyRowInUse,
  type ProviderField,
  rowsForChoice,
  rowsForEdit,
  seedRows,
} from './selection-rules';
import type { ProviderSettingKeys } from './setting-keys';

export interface ProviderSelection {
  activeProviderKey: string;
  /** The row that holds the key in use; none for a local provider. */
  apiKeyRow: string | undefined;
  /** The mask when that row holds a key. */
  apiKeyDisplay: string;
  selectProvider: (providerKey: string) => Promise<void>;
  /** Settles when all its rows are stored. */
  setField: (field: ProviderField, value: string) => Promise<void>;
}

export function useProviderSelection(
  keys: ProviderSettingKeys,
  { settings, updateSetting }: Pick<Settings, 'settings' | 'updateSetting'>,
): ProviderSelection {
  const latest = useLatest(settings);
  const write = async (rows: SettingsMap) => {
    await Promise.all(Object.entries(rows).map(([key, value]) => updateSetting(key, value)));
  };

  // Each once: a write that is refused would otherwise be tried for ever.
  const [seeded] = useState(() => new Set<string>());
  useEffect(() => {
    for (const [key, value] of Object.entries(seedRows(settings, keys))) {
      if (!seeded.has(key)) void updateSetting(key, value);
      seeded.add(key);
    }
  }, [settings, keys, seeded, updateSetting]);

  const providerKey = activeProviderKeyOf(settings, keys);
  const apiKeyRow = apiKeyRowInUse(settings, keys);
  return {
    activeProviderKey: providerKey,
    apiKeyRow,
    apiKeyDisplay: (apiKeyRow && settings[apiKeyRow]) ?? '',
    selectProvider: (target) => write(rowsForChoice(latest.current, keys, target)),
    setField: (field, value) => write(rowsForEdit(latest.current, keys, { providerKey, field, value })),
  };
}
