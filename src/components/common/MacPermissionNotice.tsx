import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { isMac } from '../../lib/shell/desktop';
import { cn } from '../ui/cn';

/** What macOS asks when a new version is first opened and when it drives Chrome. Nothing elsewhere. */
export function MacPermissionNotice({ compact = false }: { compact?: boolean }): ReactElement | null {
  const { t } = useTranslation('common');
  if (!isMac()) return null;
  return (
    <div className={cn('flex flex-col gap-1.5 rounded-md bg-muted p-2.5', compact ? 'text-xs' : 'text-sm')}>
      <div className="font-medium">{t('macPermission.heading')}</div>
      <p>
        <strong className="font-medium">{t('macPermission.gatekeeperTitle')}</strong>
        <br />
        {t('macPermission.gatekeeperBody')}
      </p>
      <p>
        <strong className="font-medium">{t('macPermission.chromeTitle')}</strong>
        <br />
        {t('macPermission.chromeBody')}
      </p>
      <p className="italic">{t('macPermission.regrantCaveat')}</p>
    </div>
  );
}
