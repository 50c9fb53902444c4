import { FolderPlus } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { ContentTypeGroup } from '../../../../common/library/records';
import {
  CONTENT_TYPE_GROUPS,
  CONTENT_TYPE_NAMES,
  type ContentTypeColors,
} from '../../../lib/folders/folder-types';
import { Button } from '../../ui/button';
import { DropdownMenu, MenuItem, MenuLabel } from '../../ui/menu';

interface AddFolderMenuProps {
  colors: ContentTypeColors;
  onAddFolder: (group: ContentTypeGroup) => void;
  /** As the one thing to do, where there is nothing else yet. */
  isMainAction?: boolean;
}

/** Adds a folder to the library as one of the content types. */
export function AddFolderMenu({ colors, onAddFolder, isMainAction }: AddFolderMenuProps): ReactElement {
  const { t } = useTranslation('workspace');
  const trigger = (
    <Button size={isMainAction ? 'md' : 'sm'} variant={isMainAction ? 'primary' : 'ghost'}>
      <FolderPlus />
      {t('folderTree.addFolder')}
    </Button>
  );
  return (
    <DropdownMenu trigger={trigger} className="max-w-80">
      <MenuLabel>{t('folderTree.selectContentType')}</MenuLabel>
      {CONTENT_TYPE_GROUPS.map(({ id, colorKey }) => (
        <MenuItem
          key={id}
          icon={
            <span
              className="mt-1.25 size-2.5 flex-none self-start rounded-full bg-muted-foreground"
              // Folders without a type have the colour of commercial ones, unless the user changed it.
              style={id === 'default' ? undefined : { background: colors[colorKey] }}
            />
          }
          onSelect={() => onAddFolder(id)}
        >
          <span className="py-0.5">
            <span className="block font-medium">{CONTENT_TYPE_NAMES[id]}</span>
            <span className="block text-sm text-muted-foreground">{t(`folderTree.typeHint.${id}`)}</span>
          </span>
        </MenuItem>
      ))}
    </DropdownMenu>
  );
}
