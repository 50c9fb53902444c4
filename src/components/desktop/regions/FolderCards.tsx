import { Folder } from 'lucide-react';
import type { ReactElement } from 'react';
import { fileNameOf } from '../../../lib/files/paths';
import { folderContentTypeLabel } from '../../../lib/folders/content-type-colors';
import { contentTypeGroup, getWorkspaceGroup } from '../../../lib/folders/folder-types';
import { ScrollArea } from '../../ui/display';
import type { FolderTypes } from '../../workspace/library/tree-surroundings';

interface FolderCardsProps {
  folders: readonly string[];
  folderTypes: FolderTypes;
  onOpen: (folder: string) => void;
}

/** The workspaces of one content type, in place of a folder's files. */
export function FolderCards({ folders, folderTypes, onOpen }: FolderCardsProps): ReactElement {
  const { flags, colors } = folderTypes;
  return (
    <ScrollArea className="flex-1 bg-background p-3">
      <div className="grid grid-cols-[repeat(auto-fill,minmax(120px,1fr))] gap-2">
        {folders.map((folder) => (
          <button
            key={folder}
            type="button"
            title={folder}
            onClick={() => onOpen(folder)}
            className="flex min-w-0 flex-col items-center gap-1 rounded-md p-2 hover:bg-hover"
            style={{ color: folderContentTypeLabel(flags.data[folder], colors).color }}
          >
            <span className="relative">
              <Folder
                aria-hidden
                className="size-14"
                strokeWidth={1.25}
                fill="currentColor"
                fillOpacity={0.25}
              />
              <span aria-hidden className="absolute inset-x-0 top-6 text-center text-sm font-semibold">
                {contentTypeGroup(getWorkspaceGroup(flags.data[folder])).badgeText}
              </span>
            </span>
            <span className="max-w-full truncate text-foreground">{fileNameOf(folder)}</span>
          </button>
        ))}
      </div>
    </ScrollArea>
  );
}
