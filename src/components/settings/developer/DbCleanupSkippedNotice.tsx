import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { SourceCheck } from '../../../../common/library/records';
import { Notice } from '../../ui/display';

/** Folders on unplugged drives were not looked at, and the user should not take them for clean. */
export function DbCleanupSkippedNotice({
  skippedRoots = [],
}: {
  skippedRoots?: readonly SourceCheck[];
}): ReactElement | null {
  const { t } = useTranslation();
  if (skippedRoots.length === 0) return null;
  return (
    <Notice tone="warning">
      {t('settings:dbCleanup.skippedUnavailable', { count: skippedRoots.length })}
    </Notice>
  );
}
