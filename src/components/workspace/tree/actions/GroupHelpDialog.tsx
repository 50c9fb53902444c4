import type { CSSProperties, ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { CONTENT_TYPE_NAMES, type ContentTypeColors } from '../../../../lib/folders/folder-types';
import { Button } from '../../../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../../../ui/dialog';
import type { TreeGroup } from '../../folders/workspace-groups';
import { GroupBadge } from '../rows/content-type-badge';

interface GroupHelpDialogProps {
  group: TreeGroup;
  colors: ContentTypeColors;
  onClose: () => void;
}

export function GroupHelpDialog({ group, colors, onClose }: GroupHelpDialogProps): ReactElement {
  const { t } = useTranslation('workspace');
  const points = t(`folderTree.typeHelp.${group.id}.points`).split('\n');
  const color = colors[group.colorKey];
  return (
    <Dialog
      open
      onClose={onClose}
      title={
        <span className="flex items-center gap-2">
          <GroupBadge group={group.id} colors={colors} />
          <span className="type-text" style={{ '--type': color } as CSSProperties}>
            {group.id === 'default' ? 'Default (No Type)' : CONTENT_TYPE_NAMES[group.id]}
          </span>
        </span>
      }
      description={t(`folderTree.typeHelp.${group.id}`)}
    >
      <DialogBody>
        <ul className="flex flex-col gap-2">
          {points.map((point) => (
            <li key={point} className="flex gap-2">
              <span
                aria-hidden
                className="mt-1.5 size-1.5 flex-none rounded-full"
                style={{ background: color }}
              />
              {point}
            </li>
          ))}
        </ul>
      </DialogBody>
      <DialogFooter>
        <Button onClick={onClose}>{t('common:button.close')}</Button>
      </DialogFooter>
    </Dialog>
  );
}
