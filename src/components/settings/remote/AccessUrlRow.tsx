import { Check, Copy } from 'lucide-react';
import { type ReactElement, type ReactNode, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { copyToClipboard } from '../../../lib/shell/clipboard';
import { IconButton } from '../../ui/button';

const COPIED_MARK_MS = 2000;

/** How an address of this computer is opened in a browser. */
export interface Reach {
  protocol: 'http' | 'https';
  port: string;
}

export const accessUrl = (host: string, { protocol, port }: Reach): string => `${protocol}://${host}:${port}`;

interface AccessUrlRowProps {
  label?: string;
  url: string;
  /** Stands behind the address. */
  children?: ReactNode;
}

export function AccessUrlRow({ label, url, children }: AccessUrlRowProps): ReactElement {
  const { t } = useTranslation('settings');
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), COPIED_MARK_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);
  return (
    <div className="flex min-h-7 items-center gap-2">
      <UrlLabel>{label}</UrlLabel>
      <code className="truncate text-sm select-text">{url}</code>
      <IconButton
        label={t('server.copyUrl')}
        size="sm"
        onClick={async () => setCopied(await copyToClipboard(url))}
      >
        {isCopied ? <Check className="text-success" /> : <Copy />}
      </IconButton>
      {children}
    </div>
  );
}

export function UrlLabel({ children }: { children: ReactNode }): ReactElement {
  return <span className="w-14 flex-none text-sm text-muted-foreground">{children}</span>;
}
