import { ArrowUp, ChevronRight, Folder } from 'lucide-react';
import { Fragment, type ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { RemoteBrowseResult } from '../../../../common/agencies/deliveries/destinations';
import {
  remoteBreadcrumbs,
  remoteChildPath,
  remoteParentPath,
} from '../../../lib/agencies/deliveries/remote-folders';
import { IconButton } from '../../ui/button';
import { cn } from '../../ui/cn';
import { ScrollArea } from '../../ui/display';
import { Spinner } from '../../ui/spinner';

interface RemoteFolderBrowserProps {
  /** None while the first is on its way. */
  listing: RemoteBrowseResult | null;
  loading: boolean;
  connectingText: string;
  onGo: (path: string) => void;
}

export function RemoteFolderBrowser({
  listing,
  loading,
  connectingText,
  onGo,
}: RemoteFolderBrowserProps): ReactElement {
  const { t } = useTranslation('operate');
  const path = listing?.path ?? '/';
  const shown = loading ? null : listing;
  return (
    <div className="flex-none overflow-hidden rounded-md border">
      <div className="flex items-center gap-1 border-b bg-controls p-1">
        <IconButton
          size="sm"
          label={t('ftpDestinations.box.up')}
          disabled={!shown || path === '/'}
          onClick={() => onGo(remoteParentPath(path))}
        >
          <ArrowUp />
        </IconButton>
        <nav aria-label={t('ftpDestinations.box.path')} className="flex min-w-0 flex-wrap items-center">
          {!listing && '…'}
          {listing &&
            remoteBreadcrumbs(path).map((crumb, at) => (
              <Fragment key={crumb.path}>
                {at > 1 && <span className="text-muted-foreground">/</span>}
                <button
                  type="button"
                  disabled={!shown}
                  aria-current={crumb.path === path ? 'location' : undefined}
                  className={cn(
                    'max-w-full truncate rounded-sm px-1 hover:bg-hover',
                    crumb.path === path && 'font-semibold',
                  )}
                  onClick={() => onGo(crumb.path)}
                >
                  {crumb.label}
                </button>
              </Fragment>
            ))}
        </nav>
      </div>
      <ScrollArea className="h-44 p-1">
        {shown?.folders.map((name) => (
          <button
            key={name}
            type="button"
            title={name}
            className="flex h-7 w-full items-center gap-2 rounded-sm px-1.5 hover:bg-hover"
            onClick={() => onGo(remoteChildPath(path, name))}
          >
            <Folder className="size-3.5 flex-none text-muted-foreground" aria-hidden />
            <span className="truncate">{name}</span>
            <ChevronRight className="ms-auto size-3.5 flex-none text-muted-foreground" aria-hidden />
          </button>
        ))}
        {!shown?.folders.length && (
          <div className="flex h-full items-center justify-center gap-2 text-muted-foreground">
            {shown ? t('ftpDestinations.box.noFolders') : <Spinner />}
            {!listing && connectingText}
          </div>
        )}
      </ScrollArea>
    </div>
  );
}
