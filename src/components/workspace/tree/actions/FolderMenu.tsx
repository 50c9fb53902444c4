import type { CSSProperties, ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { StatusMarkRequest } from '../../../../lib/agencies/statuses/status-marks';
import type { UploadMarkRequest } from '../../../../lib/agencies/upload-targets';
import { copyText, openInSystem } from '../../../../lib/files/files';
import { fileNameOf } from '../../../../lib/files/paths';
import {
  CONTENT_TYPE_GROUPS,
  type ContentTypeColors,
  type FolderTypeSlug,
  getWorkspaceGroup,
} from '../../../../lib/folders/folder-types';
import { requestStatusRefresh } from '../../../../processing/approvals/status-refresh';
import { StatusRefreshMenuItem } from '../../../operate/approvals/StatusRefresh';
import { MsStatusSubmenu } from '../../../statuses/StatusMarks';
import { AutoSubmitMenu } from '../../../submit/SubmitMenus';
import { MenuItem, MenuSeparator, MenuSub } from '../../../ui/menu';
import type { FolderRow } from '../rows/tree-rows';

/** What the menu of a folder can do. What is absent is not offered. */
export interface FolderOperations {
  hasClipboard: boolean;
  onPaste?: (path: string) => void;
  onAddToAdvancedSearch?: (path: string) => void;
  onNewFolder: (path: string) => void;
  onRenameFolder: (path: string) => void;
  onMoveTo: (path: string) => void;
  onExpandAll: (path: string) => void;
  onCollapseAll: (path: string) => void;
  onSetFlag: (path: string, flag: FolderTypeSlug, value: boolean) => void;
  onRefresh: (path: string) => void;
  onScanAll: (path: string) => void;
  onDeleteFolder: (path: string) => void;
  onRemoveWorkspace: (path: string) => void;
  onStatusMark: (path: string, request: StatusMarkRequest) => void;
  onUploadMark: (path: string, request: UploadMarkRequest) => void;
}

export interface FolderMenuProps {
  row: FolderRow;
  colors: ContentTypeColors;
  operations: FolderOperations;
}

/** The entries of a context menu, for a workspace or for a folder in one. */
export function FolderMenu({ row, colors, operations }: FolderMenuProps): ReactElement {
  const { t } = useTranslation('workspace');
  const { path } = row;
  const isRoot = row.kind === 'root';
  const { onPaste, onAddToAdvancedSearch } = operations;
  return (
    <>
      <MenuItem onSelect={() => void openInSystem(path, t)}>
        {t('common:contextMenu.openInExplorer')}
      </MenuItem>
      <MenuItem onSelect={() => void copyText(path, t)}>{t('common:button.copyPath')}</MenuItem>
      {onPaste && (
        <MenuItem disabled={!operations.hasClipboard} onSelect={() => onPaste(path)}>
          {t('contextMenu.paste')}
        </MenuItem>
      )}
      <MenuSeparator />
      {onAddToAdvancedSearch && (
        <>
          <MenuItem onSelect={() => onAddToAdvancedSearch(path)}>
            {t('contextMenu.addToAdvancedSearch')}
          </MenuItem>
          <MenuSeparator />
        </>
      )}
      <MenuItem onSelect={() => operations.onNewFolder(path)}>{t('common:contextMenu.newFolder')}</MenuItem>
      <MenuItem onSelect={() => operations.onRenameFolder(path)}>{t('common:button.rename')}</MenuItem>
      {!isRoot && <MenuItem onSelect={() => operations.onMoveTo(path)}>{t('contextMenu.moveTo')}</MenuItem>}
      <MenuSeparator />
      <MenuItem onSelect={() => operations.onExpandAll(path)}>{t('folderTree.expandAll')}</MenuItem>
      <MenuItem onSelect={() => operations.onCollapseAll(path)}>{t('folderTree.collapseAll')}</MenuItem>
      <MenuSeparator />
      <FolderTypeMenu row={row} colors={colors} onSetFlag={operations.onSetFlag} />
      <MsStatusSubmenu
        label={t('contextMenu.msStatus')}
        listsAll={isRoot}
        refreshItem={(agency) => (
          <StatusRefreshMenuItem
            agency={agency}
            onSelect={() => void requestStatusRefresh(agency, { folder: path }, fileNameOf(path))}
          />
        )}
        onStatusMark={(request) => operations.onStatusMark(path, request)}
        onUploadMark={(request) => operations.onUploadMark(path, request)}
      />
      {!isRoot && <AutoSubmitMenu folder={path} isAiGenerated={Boolean(row.flags?.aiGenerated)} />}
      <MenuSeparator />
      <MenuItem onSelect={() => operations.onRefresh(path)}>{t('common:button.refresh')}</MenuItem>
      <MenuItem onSelect={() => operations.onScanAll(path)}>{t('folderTree.scanAll')}</MenuItem>
      <MenuSeparator />
      {isRoot ? (
        <MenuItem danger onSelect={() => operations.onRemoveWorkspace(path)}>
          {t('folderTree.removeWorkspace')}
        </MenuItem>
      ) : (
        <MenuItem danger onSelect={() => operations.onDeleteFolder(path)}>
          {t('folderTree.deleteFolder')}
        </MenuItem>
      )}
    </>
  );
}

const TYPE_TEXTS: Record<Exclude<FolderTypeSlug, 'default'>, { set: string; unset: string }> = {
  commercial: { set: 'folderTree.setCommercial', unset: 'folderTree.unsetCommercial' },
  editorial: { set: 'folderTree.setEditorial', unset: 'folderTree.unsetEditorial' },
  'ai-generated': { set: 'folderTree.setAiGenerated', unset: 'folderTree.unsetAiGenerated' },
  illustration: { set: 'folderTree.setIllustration', unset: 'folderTree.unsetIllustration' },
};

/** An untyped folder can get any type; a typed one can only lose its own. Workspaces change by drag and drop. */
function FolderTypeMenu({
  row,
  colors,
  onSetFlag,
}: Pick<FolderMenuProps, 'row' | 'colors'> & Pick<FolderOperations, 'onSetFlag'>): ReactElement | null {
  const { t } = useTranslation('workspace');
  const group = getWorkspaceGroup(row.flags);
  const typed = group !== 'default';
  if (typed && row.kind === 'root') return null;
  return (
    <MenuSub label={t('folderTree.setFolderType')}>
      {CONTENT_TYPE_GROUPS.map(({ id, flagName, badgeText, colorKey }) => {
        if (!flagName || (typed && id !== group)) return null;
        const texts = TYPE_TEXTS[flagName];
        return (
          <MenuItem
            key={id}
            icon={
              <span
                className="type-text w-4 text-center font-bold"
                style={{ '--type': colors[colorKey] } as CSSProperties}
              >
                {badgeText}
              </span>
            }
            onSelect={() => onSetFlag(row.path, typed ? 'default' : flagName, true)}
          >
            {t(typed ? texts.unset : texts.set)}
          </MenuItem>
        );
      })}
    </MenuSub>
  );
}
