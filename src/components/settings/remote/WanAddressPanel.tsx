import { RefreshCw } from 'lucide-react';
import type { ReactElement, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { WanIpResult } from '../../../../common/remote-access';
import { useWanIp } from '../../../lib/settings/addresses';
import type { Ddns } from '../../../lib/settings/ddns';
import { secureApi } from '../../../lib/shell/desktop';
import { Button, IconButton } from '../../ui/button';
import { Badge, Notice } from '../../ui/display';
import { Spinner } from '../../ui/spinner';
import { AccessUrlRow, accessUrl, type Reach, UrlLabel } from './AccessUrlRow';

interface WanAddressPanelProps {
  reach: Reach;
  ddns?: Ddns;
}

/** Where the internet sees this home, as far as that can be found out. */
export function WanAddressPanel({ reach, ddns }: WanAddressPanelProps): ReactElement {
  const { t } = useTranslation('settings');
  const { wan, isDetecting, detectAgain } = useWanIp();
  const refresh = () => {
    void detectAgain();
    void ddns?.refresh();
  };
  return (
    <div className="mt-1 border-t pt-1">
      <div className="flex min-h-7 items-center gap-2">
        <UrlLabel>{t('server.wan')}</UrlLabel>
        {!wan && isDetecting && (
          <span className="text-sm text-muted-foreground">{t('server.wanIp.loading')}</span>
        )}
        {wan?.status === 'split' && (
          <span className="text-sm text-warning">{t('server.wanIp.split.headline')}</span>
        )}
        <IconButton
          label={t('server.wanIp.refresh')}
          size="sm"
          className="ms-auto"
          disabled={isDetecting}
          onClick={refresh}
        >
          {isDetecting ? <Spinner /> : <RefreshCw />}
        </IconButton>
      </div>
      {(wan || !isDetecting) && <WanAddress wan={wan} reach={reach} onRetry={refresh} />}
      {ddns && !ddns.subdomain && !secureApi().ddnsClaim && (
        <p className="text-sm text-muted-foreground">{t('server.ddns.unclaimed.hint_open_app')}</p>
      )}
    </div>
  );
}

interface WanAddressProps {
  /** Missing when not even the server answered. */
  wan?: WanIpResult;
  reach: Reach;
  onRetry: () => void;
}

function WanAddress({ wan, reach, onRetry }: WanAddressProps): ReactElement | null {
  const { t } = useTranslation('settings');
  const { upnp = null, external = null, status = 'none' } = wan ?? {};
  const row = (ip: string, children?: ReactNode) => (
    <AccessUrlRow url={accessUrl(ip, reach)}>{children}</AccessUrlRow>
  );
  const found = upnp ?? external;
  if (status === 'none' || !found) {
    return (
      <Notice tone="danger">
        <strong>{t('server.wanIp.none.title')}</strong>
        <p>{t('server.wanIp.none.body')}</p>
        <Button size="sm" className="mt-2" onClick={onRetry}>
          {t('server.wanIp.retry')}
        </Button>
      </Notice>
    );
  }
  switch (status) {
    case 'matched':
      return (
        <>
          {row(found, <Badge tone="success">{t('server.wanIp.verified')}</Badge>)}
          <p className="text-sm text-muted-foreground">{t('server.wanIp.matched.source')}</p>
        </>
      );
    case 'split':
      return (
        <div className="flex flex-col gap-2">
          {upnp && (
            <Notice tone="success">
              {t('server.wanIp.split.upnpLabel')}
              {row(upnp)}
              {t('server.wanIp.split.upnpHint', { port: reach.port })}
            </Notice>
          )}
          {external && (
            <Notice tone="warning">
              {t('server.wanIp.split.externalLabel')}
              {row(external)}
              {t('server.wanIp.split.externalHint')}
            </Notice>
          )}
        </div>
      );
    case 'upnp-only':
      return (
        <>
          {row(found)}
          <Notice>{t('server.wanIp.upnpOnly.hint')}</Notice>
        </>
      );
    case 'external-only':
      return (
        <>
          {row(found)}
          <Notice tone="warning">{t('server.wanIp.externalOnly.hint')}</Notice>
        </>
      );
  }
}
