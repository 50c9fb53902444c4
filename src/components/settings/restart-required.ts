import type { SettingsMap } from '../../lib/settings/settings';

/** Settings that the server reads only when it starts. */
const RESTART_REQUIRED_KEYS = ['remotePort', 'httpsEnabled', 'remoteAccess'] as const;

export type RestartRequiredKey = (typeof RESTART_REQUIRED_KEYS)[number];

interface RestartDirtyState {
  hasDirty: boolean;
  isDirty: (key: RestartRequiredKey) => boolean;
}

let atStart: SettingsMap | undefined;

/** Takes the first map that the server sent to this page; the cached one may be older than the last restart. */
export function rememberSettingsAtStart(settings: SettingsMap): void {
  atStart ??= settings;
}

/** Which of them differ from what the page started with. */
export function restartDirtyState(settings: SettingsMap): RestartDirtyState {
  const before = atStart ?? settings;
  const dirtyKeys = RESTART_REQUIRED_KEYS.filter((key) => (settings[key] ?? '') !== (before[key] ?? ''));
  return { hasDirty: dirtyKeys.length > 0, isDirty: (key) => dirtyKeys.includes(key) };
}
