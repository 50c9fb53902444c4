import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ContentTypeGroup } from '../../../../common/library/records';
import type { ContentTypeColors, ContentTypeGroupInfo } from '../../../lib/folders/folder-types';
import { Button } from '../../ui/button';
import { DialogBody, DialogFooter, oneClick } from '../../ui/dialog';
import { Badge } from '../../ui/display';
import type { RetypeMode } from '../../workspace/folders/folder-flags';
import { Sheet } from './Sheet';

interface ContentTypeSheetProps {
  workspaceName: string;
  current: ContentTypeGroup;
  groups: readonly ContentTypeGroupInfo[];
  colors: ContentTypeColors;
  onPick: (group: ContentTypeGroup, mode?: RetypeMode) => void;
  onClose: () => void;
}

export function ContentTypeSheet({
  workspaceName,
  current,
  groups,
  colors,
  onPick,
  onClose,
}: ContentTypeSheetProps): ReactElement {
  const { t } = useTranslation('workspace');
  const [asksHowFar, setAsksHowFar] = useState(false);
  const askHowFar = oneClick(() => setAsksHowFar(true));
  return (
    <Sheet title={t(asksHowFar ? 'folderTree.retypeTitle' : 'mobile.changeType')} onClose={onClose}>
      <DialogBody className="flex flex-col gap-2">
        <p className="flex-none truncate text-muted-foreground">{workspaceName}</p>
        <p className="flex-none">{t('folderTree.retypeLosesMarks')}</p>
        {asksHowFar ? (
          <>
            <Button onClick={() => onPick('default', 'root-only')}>
              {t('folderTree.retypeKeepChildren')}
            </Button>
            <Button onClick={() => onPick('default', 'recursive')}>{t('folderTree.retypeClearAll')}</Button>
          </>
        ) : (
          groups.map(({ id, label, colorKey }) => (
            <Button
              key={id}
              className="h-12 justify-start gap-3 disabled:border-primary disabled:bg-selected disabled:opacity-100"
              disabled={id === current}
              onClick={() => (id === 'default' ? askHowFar() : onPick(id))}
            >
              <span className="size-2.5 rounded-full" style={{ background: colors[colorKey] }} />
              {label}
              {id === current && <Badge className="ms-auto">{t('mobile.changeTypeCurrent')}</Badge>}
            </Button>
          ))
        )}
      </DialogBody>
      <DialogFooter>
        <Button onClick={onClose}>{t('common:button.cancel')}</Button>
      </DialogFooter>
    </Sheet>
  );
}
