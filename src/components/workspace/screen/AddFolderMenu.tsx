import { FolderPlus } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { ContentTypeGroup } from '../../../../common/library';
import type { ContentTypeColors } from '../../../lib/folders/folder-types';
import { Button } from '../../ui/button';
import { DropdownMenu, MenuItem, MenuLabel } from '../../ui/menu';

interface ContentTypeChoice {
  id: ContentTypeGroup;
  label: string;
  description: string;
  color: (colors: ContentTypeColors) => string;
}

const CHOICES: readonly ContentTypeChoice[] = [
  {
    id: 'default',
    label: 'Default',
    description: 'No type lock — freely switch content type anytime',
    color: () => '#888',
  },
  {
    id: 'commercial',
    label: 'Commercial',
    description: 'Locked as commercial — standard stock licensing',
    color: ({ commercial }) => commercial,
  },
  {
    id: 'editorial',
    label: 'Editorial',
    description: 'Locked as editorial — AI adds location/date captions',
    color: ({ editorial }) => editorial,
  },
  {
    id: 'ai',
    label: 'AI Generated',
    description: "Locked as AI — flagged for AI disclosure, filter out agents that don't accept AI",
    color: ({ aiGenerated }) => aiGenerated,
  },
  {
    id: 'illustration',
    label: 'Illustration',
    description: 'Locked as illustration file type',
    color: ({ illustration }) => illustration,
  },
];

export interface AddFolderMenuProps {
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
      <MenuLabel>{t('folderTree.selectContentType', 'Select content type')}</MenuLabel>
      {CHOICES.map(({ id, label, description, color }) => (
        <MenuItem
          key={id}
          icon={<span className="size-2.5 flex-none rounded-full" style={{ background: color(colors) }} />}
          onSelect={() => onAddFolder(id)}
        >
          <span className="py-0.5">
            <span className="block font-medium">{label}</span>
            <span className="block text-sm text-muted-foreground">{description}</span>
          </span>
        </MenuItem>
      ))}
    </DropdownMenu>
  );
}
