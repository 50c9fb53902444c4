import { type ReactElement, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { readChromePreflight, runChromePreflight } from '../../../lib/agencies/logins';
import { MacPermissionNotice } from '../../common/MacPermissionNotice';
import { SettingsCard, SettingsGroupCaption, SettingsRow } from '../../common/setting-controls';
import { Button } from '../../ui/button';

const STATE_TEXTS: Record<string, string> = {
  ok: 'macPermission.stateOk',
  failed: 'macPermission.stateFailed',
};

/** Whether macOS lets Corvalo start Chrome: better learnt here than in the middle of a submission. */
export function MacPermissionCheck(): ReactElement {
  const { t } = useTranslation('settings');
  const [result, setResult] = useState<string>();
  const [check, setCheck] = useState<'idle' | 'running' | 'failed'>('idle');

  useEffect(() => {
    void readChromePreflight().then((stored) => setResult((checked) => checked ?? stored));
  }, []);

  const runCheck = async () => {
    setCheck('running');
    const found = await runChromePreflight();
    if (found) setResult(found);
    setCheck(found ? 'idle' : 'failed');
  };
  return (
    <>
      <SettingsGroupCaption>{t('macPermission.sectionTitle')}</SettingsGroupCaption>
      <SettingsCard>
        <SettingsRow
          title={t(STATE_TEXTS[result ?? ''] ?? 'macPermission.stateUnchecked')}
          description={
            <>
              {result === 'failed' && (
                <p className="text-destructive">{t('macPermission.stateFailedHint')}</p>
              )}
              {check === 'failed' && <p>{t('macPermission.checkFailed')}</p>}
            </>
          }
        >
          <Button busy={check === 'running'} onClick={() => void runCheck()}>
            {t(check === 'running' ? 'macPermission.checking' : 'macPermission.checkButton')}
          </Button>
        </SettingsRow>
        <div className="p-3">
          <MacPermissionNotice />
        </div>
      </SettingsCard>
    </>
  );
}
