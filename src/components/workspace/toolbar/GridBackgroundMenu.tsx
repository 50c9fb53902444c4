import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { ContextMenu, MenuItem, MenuSeparator } from '../../ui/menu';
import type { ContextActionId } from '../state/context-actions';

/** What can be done with the open folder as a whole. */
export type GridBackgroundActionId = Extract<
  ContextActionId,
  'open-explorer' | 'paste' | 'select-all' | 'deselect-all' | 'upload-file' | 'refresh' | 'force-rescan'
>;

interface GridBackgroundMenuProps {
  onAction: (action: GridBackgroundActionId) => void;
  hasClipboard: boolean;
  /** The area around the files: one element that takes a ref. */
  children: ReactElement;
}

/** The menu of the empty space between and below the files. */
export function GridBackgroundMenu(props: GridBackgroundMenuProps): ReactElement {
  const { onAction, hasClipboard, children } = props;
  const { t } = useTranslation(['workspace', 'common']);
  const choose = (action: GridBackgroundActionId) => () => onAction(action);

  return (
    <ContextMenu trigger={children}>
      <MenuItem onSelect={choose('open-explorer')}>{t('common:contextMenu.openInExplorer')}</MenuItem>
      <MenuItem onSelect={choose('paste')} disabled={!hasClipboard}>
        {t('contextMenu.paste')}
      </MenuItem>
      <MenuSeparator />
      <MenuItem onSelect={choose('select-all')} shortcut="Ctrl+A">
        {t('grid.selectAll')}
      </MenuItem>
      <MenuItem onSelect={choose('deselect-all')}>{t('grid.deselect')}</MenuItem>
      <MenuSeparator />
      <MenuItem onSelect={choose('upload-file')}>{t('common:contextMenu.uploadFiles')}</MenuItem>
      <MenuSeparator />
      <MenuItem onSelect={choose('refresh')}>{t('common:button.refresh')}</MenuItem>
      <MenuItem onSelect={choose('force-rescan')}>{t('common:contextMenu.forceScan')}</MenuItem>
    </ContextMenu>
  );
}
