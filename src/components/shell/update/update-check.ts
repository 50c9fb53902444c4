import { useCallback, useEffect, useState } from 'react';
import { APP_VERSION } from '../../../lib/shell/build-info';
import { desktopApi } from '../../../lib/shell/desktop';
import {
  type AvailableUpdate,
  availableUpdate,
  canCheckForUpdates,
  fetchUpdateManifest,
  isAutoUpdateCheckOn,
  isCanonicalVersion,
  isSkippedVersion,
  isUpdate,
} from '../../../lib/shell/update-feed';

type UpdateState = { kind: 'idle' } | ({ kind: 'available' } & AvailableUpdate);

export type UpdateCheckResult =
  | ({ kind: 'available' } & AvailableUpdate)
  | { kind: 'up-to-date'; version: string }
  | { kind: 'error' }
  | { kind: 'browser-mode' };

let hasCheckedByItself = false;

/** Checks once per page load by itself, in silence, and whenever it is asked. */
export function useUpdateCheck(): { state: UpdateState; recheck: () => Promise<UpdateCheckResult> } {
  const [state, setState] = useState<UpdateState>({ kind: 'idle' });

  useEffect(() => {
    if (hasCheckedByItself || !isAutoUpdateCheckOn() || !isCanonicalVersion(APP_VERSION)) return;
    hasCheckedByItself = true;
    let gone = false;
    void fetchUpdateManifest().then((manifest) => {
      if (gone || !manifest || !isUpdate(manifest) || isSkippedVersion(manifest.version)) return;
      setState({ kind: 'available', ...availableUpdate(manifest) });
    });
    return () => {
      gone = true;
    };
  }, []);

  const recheck = useCallback(async () => {
    const result = await checkForUpdate();
    if (result.kind === 'available') setState(result);
    return result;
  }, []);

  return { state, recheck };
}

async function checkForUpdate(): Promise<UpdateCheckResult> {
  // A desktop program without a feed is no browser: there the check simply fails.
  if (!canCheckForUpdates()) return { kind: desktopApi().isDesktopApp ? 'error' : 'browser-mode' };
  const manifest = await fetchUpdateManifest();
  if (!manifest) return { kind: 'error' };
  if (!isUpdate(manifest)) return { kind: 'up-to-date', version: manifest.version };
  return { kind: 'available', ...availableUpdate(manifest) };
}
