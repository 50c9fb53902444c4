import type { CSSProperties, ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { type ContentTypeColors, FOLDER_TYPE_GROUP_HELP } from '../../../../lib/folders/folder-types';
import { Button } from '../../../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../../../ui/dialog';
import { GroupBadge } from '../rows/content-type-badge';
import type { TreeGroup } from '../rows/tree-rows';

export interface GroupHelpDialogProps {
  group: TreeGroup;
  colors: ContentTypeColors;
  onClose: () => void;
}

export function GroupHelpDialog({ group, colors, onClose }: GroupHelpDialogProps): ReactElement {
  const { t } = useTranslation();
  const { title, description, bullets } = FOLDER_TYPE_GROUP_HELP[group.id];
  const color = colors[group.colorKey];
  return (
    <Dialog
      open
      onClose={onClose}
      title={
        <span className="flex items-center gap-2">
          <GroupBadge group={group.id} colors={colors} />
          <span className="type-text" style={{ '--type': color } as CSSProperties}>
            {title}
          </span>
        </span>
      }
      description={description}
    >
      <DialogBody>
        <ul className="flex flex-col gap-2">
          {bullets.map((bullet) => (
            <li key={bullet} className="flex gap-2">
              <span
                aria-hidden
                className="mt-1.5 size-1.5 flex-none rounded-full"
                style={{ background: color }}
              />
              {bullet}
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
