import type { ReactElement, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { useSettings } from '../../../lib/settings/settings';
import { Checkbox } from '../../ui/choices';
import { DialogFooter } from '../../ui/dialog';

export function ApprovalDialogFooter({ children }: { children: ReactNode }): ReactElement {
  const { t } = useTranslation('operate');
  const { settings, updateSetting } = useSettings();
  const note = (
    <>
      <Checkbox
        checked={settings.approvalSkipPageDialog === 'true'}
        onCheckedChange={(on) => void updateSetting('approvalSkipPageDialog', String(on))}
      >
        {t('approval.dontShowAgain')}
      </Checkbox>
      <div className="text-xs">{t('approval.dontShowAgainHint')}</div>
    </>
  );
  return <DialogFooter note={note}>{children}</DialogFooter>;
}
