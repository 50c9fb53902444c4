import { type FormEvent, type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { claimDdnsSubdomain, ddnsClaimErrorKey } from '../../../lib/settings/ddns';
import { DDNS_PARENT_DOMAIN } from '../../../lib/shell/vendor-links';
import { Button } from '../../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../../ui/dialog';
import { Input } from '../../ui/field';

interface DdnsClaimDialogProps {
  onClaimed: () => unknown;
  onClose: () => void;
}

export function DdnsClaimDialog({ onClaimed, onClose }: DdnsClaimDialogProps): ReactElement {
  const { t } = useTranslation('settings');
  const [name, setName] = useState('');
  const [error, setError] = useState<string | null>(null);
  const [isClaiming, setClaiming] = useState(false);
  const subdomain = name.trim().toLowerCase();

  const claim = async (event: FormEvent) => {
    event.preventDefault();
    if (!subdomain || isClaiming) return;
    setClaiming(true);
    const code = await claimDdnsSubdomain(subdomain);
    setClaiming(false);
    setError(code);
    if (code) return;
    onClaimed();
    onClose();
  };

  return (
    <Dialog
      open
      onClose={onClose}
      dismissible={!isClaiming}
      closeButton={false}
      title={t('server.ddns.claim.title')}
      description={t('server.ddns.claim.input.label')}
    >
      <form onSubmit={claim}>
        <DialogBody>
          <div className="flex items-center gap-1">
            <Input
              aria-label={t('server.ddns.claim.input.label')}
              placeholder={t('server.ddns.claim.input.placeholder')}
              value={name}
              disabled={isClaiming}
              invalid={error !== null}
              onChange={(event) => {
                setName(event.target.value);
                setError(null);
              }}
            />
            <span className="text-muted-foreground">.{DDNS_PARENT_DOMAIN}</span>
          </div>
          {error && (
            <p role="alert" className="mt-2 text-sm text-destructive">
              {t(ddnsClaimErrorKey(error))}
            </p>
          )}
        </DialogBody>
        <DialogFooter>
          <Button disabled={isClaiming} onClick={onClose}>
            {t('server.ddns.claim.cancel')}
          </Button>
          <Button type="submit" variant="primary" busy={isClaiming} disabled={!subdomain}>
            {t(isClaiming ? 'server.ddns.claim.submitting' : 'server.ddns.claim.submit')}
          </Button>
        </DialogFooter>
      </form>
    </Dialog>
  );
}
