import { useQueryClient } from '@tanstack/react-query';
import type { SettingKey } from '../../../common/settings-defaults';
import { settingOrDefault, settingsQuery, useSettings } from './settings';

/** A setting that holds some of a fixed list of keys, with commas between them. */
export function useListSetting<Key extends string>(
  setting: SettingKey,
  order: readonly Key[],
): [members: Key[], toggle: (key: Key) => void] {
  const queryClient = useQueryClient();
  const { settings, updateSetting } = useSettings();
  const toggle = (key: Key) => {
    // From the cache, so that two clicks between two renders both count.
    const newest = queryClient.getQueryData(settingsQuery.queryKey) ?? settings;
    const members = parseListSetting(settingOrDefault(newest, setting), order);
    void updateSetting(setting, toggleListSetting(members, key, order));
  };
  return [parseListSetting(settingOrDefault(settings, setting), order), toggle];
}

export function parseListSetting<Key extends string>(
  value: string | undefined,
  order: readonly Key[],
): Key[] {
  const named = new Set(value?.split(',').map((name) => name.trim()));
  return order.filter((key) => named.has(key));
}

export function toggleListSetting<Key extends string>(
  members: readonly Key[],
  key: Key,
  order: readonly Key[],
): string {
  return order.filter((other) => members.includes(other) !== (other === key)).join(',');
}

export interface Visibility<Key extends string = string> {
  entries: { key: Key; shown: boolean; locked: boolean }[];
  hiddenCount: number;
  allHidden: boolean;
}

/** Which cards are shown. A locked one, whose run is going, is shown whatever the user chose. */
export function visibilityEntries<Key extends string>(
  keys: readonly Key[],
  hidden: readonly Key[],
  isLocked: (key: Key) => boolean,
): Visibility<Key> {
  const entries = keys.map((key) => ({
    key,
    shown: !hidden.includes(key) || isLocked(key),
    locked: isLocked(key),
  }));
  const hiddenCount = entries.filter(({ shown }) => !shown).length;
  return { entries, hiddenCount, allHidden: hiddenCount > 0 && hiddenCount === entries.length };
}
