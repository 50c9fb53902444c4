import { Lock } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { useGridEditLock } from '../../lib/view/grid-edit-lock';

/** Stands above the files and says why a click on another one asks first. */
export function SelectionLockBanner(): ReactElement | null {
  const { t } = useTranslation('workspace');
  const { locked } = useGridEditLock();
  if (!locked) return null;
  return (
    <div
      role="status"
      className="flex flex-none items-center gap-1.5 border-b bg-muted px-3 py-1 text-sm text-muted-foreground"
    >
      <Lock size={12} aria-hidden />
      {t('selection.lockedWhileEditing')}
    </div>
  );
}
