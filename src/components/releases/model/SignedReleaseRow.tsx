import { type ReactElement, useEffect, useState } from 'react';
import type { ListedRelease } from '../../../../common/releases/models';
import { copyToClipboard } from '../../../lib/shell/clipboard';
import { desktopApi } from '../../../lib/shell/desktop';
import { Button } from '../../ui/button';
import { Switch } from '../../ui/choices';
import { cn } from '../../ui/cn';

const COPIED_MS = 1500;

interface SignedReleaseRowProps {
  release: ListedRelease;
  folder: string;
  onToggle: (enabled: boolean) => void;
}

export function SignedReleaseRow({ release, folder, onToggle }: SignedReleaseRowProps): ReactElement {
  const { enabled, purpose, shootDate, shootCountry, fileName, missing } = release;
  const releasePath = `${folder}/${fileName}`;
  const [copiedAt, setCopiedAt] = useState(0);
  useEffect(() => {
    if (!copiedAt) return;
    const timer = setTimeout(() => setCopiedAt(0), COPIED_MS);
    return () => clearTimeout(timer);
  }, [copiedAt]);

  return (
    <div className="flex items-center gap-2 border-t pt-3">
      <span
        className="flex"
        title={
          enabled
            ? 'Shown in Manage release'
            : 'Hidden from Manage release. Files that already have it keep it.'
        }
      >
        <Switch label={`Show ${fileName} in Manage release`} checked={enabled} onCheckedChange={onToggle} />
      </span>
      <div className={cn('ms-1 min-w-0 flex-1 wrap-anywhere select-text', !enabled && 'opacity-60')}>
        <p>
          <span className="me-2 font-medium">{purpose}</span>
          <span className="text-sm text-muted-foreground">
            {[shootDate, shootCountry].filter(Boolean).join(' · ')}
          </span>
        </p>
        <p className="text-sm text-muted-foreground">
          {fileName}
          {missing && <span className="text-warning"> — file missing</span>}
        </p>
      </div>
      <Button size="sm" disabled={missing} onClick={() => desktopApi().showItemInFolder?.(releasePath)}>
        Open
      </Button>
      <Button
        size="sm"
        className="min-w-19"
        disabled={missing}
        onClick={async () => setCopiedAt((await copyToClipboard(releasePath)) ? Date.now() : 0)}
      >
        {copiedAt ? 'Copied' : 'Copy path'}
      </Button>
    </div>
  );
}
