import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type Ddns, releaseDdnsSubdomain, updateDdnsAddress } from '../../../lib/settings/ddns';
import { secureApi } from '../../../lib/shell/desktop';
import { notify } from '../../../lib/shell/toast';
import { ConfirmDialog } from '../../common/ConfirmDialog';
import { SettingsRow } from '../../common/setting-controls';
import { Button } from '../../ui/button';
import { DdnsClaimDialog } from './DdnsClaimDialog';

/** The name under which this computer can be reached. Only the desktop window can claim or delete one. */
export function DdnsRow({ ddns }: { ddns: Ddns }): ReactElement | null {
  const { t } = useTranslation('settings');
  const [dialog, setDialog] = useState<'claim' | 'delete' | null>(null);
  const [running, setRunning] = useState<'update' | 'delete' | null>(null);
  const { subdomain, host, refresh } = ddns;
  const { ddnsClaim, ddnsRelease } = secureApi();
  if (!ddnsClaim) return null;

  const update = async () => {
    setRunning('update');
    if (await updateDdnsAddress()) notify.success(t('server.ddns.update_dns.success'));
    else notify.error(t('server.ddns.update_dns.failure'));
    setRunning(null);
    await refresh();
  };

  const release = async (name: string) => {
    setRunning('delete');
    const error = await releaseDdnsSubdomain(name);
    if (error) notify.error(t(error));
    await refresh();
    setRunning(null);
    setDialog(null);
  };

  return (
    <SettingsRow
      title={t('server.ddns.row.title')}
      description={
        host ? (
          <>
            {t('server.ddns.row.claimedPrefix')} <strong className="select-text">{host}</strong>
          </>
        ) : (
          t('server.ddns.row.unclaimedDesc')
        )
      }
    >
      {!subdomain && <Button onClick={() => setDialog('claim')}>{t('server.ddns.unclaimed.cta')}</Button>}
      {subdomain && ddnsRelease && (
        <>
          <Button busy={running === 'update'} onClick={update}>
            {t(running === 'update' ? 'server.ddns.update_dns.updating' : 'server.ddns.update_dns')}
          </Button>
          <Button onClick={() => setDialog('delete')}>{t('server.ddns.claimed.delete')}</Button>
          <ConfirmDialog
            open={dialog === 'delete'}
            title={t('server.ddns.claimed.delete.title')}
            description={t('server.ddns.claimed.delete.confirm')}
            variant="destructive"
            confirmLabel={t(
              running === 'delete'
                ? 'server.ddns.claimed.delete.deleting'
                : 'server.ddns.claimed.delete.confirmBtn',
            )}
            cancelLabel={t('server.ddns.claimed.delete.cancel')}
            confirmDisabled={running === 'delete'}
            onConfirm={() => void release(subdomain)}
            onCancel={() => running !== 'delete' && setDialog(null)}
          />
        </>
      )}
      {dialog === 'claim' && <DdnsClaimDialog onClaimed={refresh} onClose={() => setDialog(null)} />}
    </SettingsRow>
  );
}
