import { type ReactElement, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { CsvExportButtons } from '../../deliveries/CsvExport';
import { useContentWidth } from '../grid/grid-hooks';
import { AgencyStatusCountRows, type AgencyStatusCountRowsProps } from './AgencyStatusCountRows';
import { BreadcrumbBar, type BreadcrumbBarProps } from './BreadcrumbBar';
import { FileButtons, type FileButtonsProps } from './FileButtons';
import { FilterPopover, type FilterPopoverProps } from './FilterPopover';
import { SearchBox, type SearchBoxProps } from './SearchBox';
import { SizeControls, type SizeControlsProps } from './SizeControls';
import { SortMenu, type SortMenuProps, ViewModeMenu, type ViewModeMenuProps } from './ViewMenus';

/** What a host does not hand in is left out of the bar. */
export interface FileGridToolbarProps
  extends Omit<BreadcrumbBarProps, 'folderName' | 'width'>,
    Omit<FileButtonsProps, 'isFolded'>,
    Omit<AgencyStatusCountRowsProps, 'width'>,
    SearchBoxProps,
    SortMenuProps,
    FilterPopoverProps,
    Omit<SizeControlsProps, 'isFolded'>,
    ViewModeMenuProps {
  /** The open folder, or what else the files belong to. Without one there is nothing to do. */
  folderName?: string;
  /** Where the CSV files of the selection would be written. */
  csvFolder?: string;
}

/** In px of the bar's width. Below these the slider, and then the file buttons too, fold into a menu. */
const ROOM_FOR_SLIDER = 690;
const ROOM_FOR_FILE_BUTTONS = 520;
const CSV_BUTTONS_WIDTH = 70;

/** The bars above the file grid: what to do with the files, how to see them, and where they lie. */
export function FileGridToolbar({ folderName, csvFolder, ...props }: FileGridToolbarProps): ReactElement {
  const { t } = useTranslation('workspace');
  const box = useRef<HTMLDivElement>(null);
  const width = useContentWidth(box) || Number.POSITIVE_INFINITY;
  const room = width - (csvFolder === undefined ? 0 : CSV_BUTTONS_WIDTH);

  return (
    <div ref={box} className="flex-none border-b bg-controls">
      {folderName === undefined ? (
        <div className="flex h-9 items-center px-2 text-muted-foreground">{t('grid.noFolderSelected')}</div>
      ) : (
        <>
          <div role="toolbar" className="flex h-9 items-center gap-0.5 px-1.5">
            <FileButtons {...props} isFolded={room < ROOM_FOR_FILE_BUTTONS} />
            {csvFolder !== undefined && <CsvExportButtons folder={csvFolder} />}
            <SearchBox {...props} />
            <SortMenu {...props} />
            <FilterPopover {...props} />
            <SizeControls {...props} isFolded={room < ROOM_FOR_SLIDER} />
            <ViewModeMenu {...props} />
          </div>
          <div className="border-t">
            <AgencyStatusCountRows {...props} width={width} />
            <BreadcrumbBar {...props} folderName={folderName} width={width} />
          </div>
        </>
      )}
    </div>
  );
}
