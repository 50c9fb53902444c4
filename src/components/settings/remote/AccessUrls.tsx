import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { useLanIps } from '../../../lib/settings/addresses';
import type { Ddns } from '../../../lib/settings/ddns';
import { AccessUrlRow, accessUrl, type Reach } from './AccessUrlRow';
import { WanAddressPanel } from './WanAddressPanel';

/** Where other devices find the program. Nothing on a computer without a network. */
export function AccessUrls({ reach, ddns }: { reach: Reach; ddns?: Ddns }): ReactElement | null {
  const { t } = useTranslation('settings');
  const lanIps = useLanIps();
  if (lanIps.length === 0) return null;
  return (
    <div className="px-3 py-2">
      <div className="font-medium">{t('server.accessUrls')}</div>
      <AccessUrlRow label={t('server.local')} url={accessUrl('localhost', reach)} />
      {lanIps.map((ip) => (
        <AccessUrlRow key={ip} label={t('server.lan')} url={accessUrl(ip, reach)} />
      ))}
      {ddns?.host && <AccessUrlRow label={t('server.ddns')} url={accessUrl(ddns.host, reach)} />}
      <WanAddressPanel reach={reach} ddns={ddns} />
    </div>
  );
}
