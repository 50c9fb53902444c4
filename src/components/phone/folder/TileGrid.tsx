import {
  type CSSProperties,
  memo,
  type ReactElement,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { useTranslation } from 'react-i18next';
import { agencyKey } from '../../../../common/agencies/agencies';
import { thumbnailAddress } from '../../../lib/files/media';
import { useAgencyEnabled } from '../../../lib/settings/settings';
import { useScrollToFile } from '../../workspace/grid/grid-hooks';
import { loadPicturesAhead } from '../../workspace/grid/thumbnails/picture-loader';
import { toggleInSet } from '../../workspace/lists/filter';
import type { GridFile } from '../../workspace/lists/grid-file';
import { screen, useScreen } from '../../workspace/state/screen-state';
import { isOnlyOneReplaced, select, selectAnew } from '../../workspace/state/selection';
import { phone } from '../phone-state';
import { MobileFileTile, TILE_PICTURE_SIZE, type TouchTileLook } from './MobileFileTile';
import { attachTileGestures, type TileActions } from './tile-gestures';

/** Rows beyond each edge: a flick runs ahead of the page's script. */
const SPARE_ROWS = 4;
/** Rows beyond those whose pictures are loaded already: enough for a second in which the server is busy. */
const ROWS_AHEAD = 24;

const TILE_ACTIONS: TileActions = {
  isSelecting: () => screen.get().selection.size > 0,
  onToggle(path) {
    if (isOnlyOneReplaced(path)) selectAnew([path]);
    else select(toggleInSet(screen.get().selection, path));
    screen.set({ activeFile: null });
  },
  onSingleTap(path) {
    const { activeFile, shownFiles } = screen.get();
    const tapped = activeFile?.path === path ? undefined : shownFiles?.find((file) => file.path === path);
    screen.set({ activeFile: tapped ?? null });
  },
  onDoubleTap(path) {
    const viewerIndex = screen.get().shownFiles?.findIndex((file) => file.path === path) ?? -1;
    if (viewerIndex >= 0) phone.set({ viewerIndex });
  },
};

interface TileGridProps extends Omit<TouchTileLook, 'pitch' | 'isAgencyEnabled' | 't'> {
  files: readonly GridFile[];
}

/** Square tiles, of which only those near the view are drawn. Its parent is what scrolls. */
export function TileGrid({
  files,
  columns,
  typeBadgeLabel,
  typeBadgeColor,
  flagColors,
}: TileGridProps): ReactElement {
  const { t } = useTranslation('workspace');
  const grid = useRef<HTMLDivElement>(null);
  const [{ pitch, viewHeight }, setSize] = useState({ pitch: 0, viewHeight: 0 });

  useLayoutEffect(() => {
    const element = grid.current;
    const scroller = element?.parentElement;
    if (!element || !scroller) return;
    const measure = () => {
      const pitch = element.clientWidth / columns;
      if (pitch > 0) setSize({ pitch, viewHeight: scroller.clientHeight });
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(scroller);
    return () => observer.disconnect();
  }, [columns]);

  useEffect(() => (grid.current ? attachTileGestures(grid.current, TILE_ACTIONS) : undefined), []);

  useScrollToFile((path) => {
    const index = files.findIndex((file) => file.path === path);
    const top = (grid.current?.offsetTop ?? 0) + (Math.floor(index / columns) - 1) * pitch;
    if (index >= 0) grid.current?.parentElement?.scrollTo({ top });
    return index >= 0;
  });

  const { enabledSet } = useAgencyEnabled();
  const look = useMemo<TouchTileLook>(
    () => ({
      columns,
      pitch,
      typeBadgeLabel,
      typeBadgeColor,
      flagColors,
      isAgencyEnabled: (agency) => enabledSet.has(agencyKey(agency)),
      t,
    }),
    [columns, pitch, typeBadgeLabel, typeBadgeColor, flagColors, enabledSet, t],
  );
  const height = Math.ceil(files.length / columns) * pitch;
  return (
    <div
      ref={grid}
      className="holdable relative"
      style={{ height, '--ring-color': typeBadgeColor } as CSSProperties}
    >
      {pitch > 0 && <TilesNearView grid={grid} files={files} look={look} viewHeight={viewHeight} />}
    </div>
  );
}

/** All that renders while the folder scrolls, so it asks for as little as it can. */
function TilesNearView(props: {
  grid: RefObject<HTMLElement | null>;
  files: readonly GridFile[];
  look: TouchTileLook;
  viewHeight: number;
}): ReactElement[] {
  const { grid, files, look, viewHeight } = props;
  const { columns, pitch } = look;
  const selection = useScreen('selection');
  const activePath = useScreen('activeFile')?.path;
  const [firstRow, setFirstRow] = useState(0);
  const rowCount = Math.ceil(viewHeight / pitch) + 1 + 2 * SPARE_ROWS;

  useLayoutEffect(() => {
    const element = grid.current;
    const scroller = element?.parentElement;
    if (!element || !scroller) return;
    let lastRow: number | undefined;
    // Row by row: a frame in which nothing changes costs next to nothing, and any change has a base price.
    const follow = () => {
      const row = Math.max(0, Math.floor((scroller.scrollTop - element.offsetTop) / pitch) - SPARE_ROWS);
      if (row === lastRow) return;
      const isGoingUp = lastRow !== undefined && row < lastRow;
      lastRow = row;
      setFirstRow(row);
      const filesOfRows = (from: number, to: number) =>
        files.slice(Math.max(0, from) * columns, to * columns);
      const coming = isGoingUp
        ? filesOfRows(row - ROWS_AHEAD, row).reverse()
        : filesOfRows(row + rowCount, row + rowCount + ROWS_AHEAD);
      loadPicturesAhead(coming.map((file) => thumbnailAddress(file, TILE_PICTURE_SIZE)));
    };
    follow();
    scroller.addEventListener('scroll', follow, { passive: true });
    return () => {
      scroller.removeEventListener('scroll', follow);
      loadPicturesAhead([]);
    };
  }, [grid, files, columns, pitch, rowCount]);

  const rows: ReactElement[] = [];
  for (let row = firstRow; row < firstRow + rowCount && row * columns < files.length; row++) {
    rows.push(<TileRow key={row} {...{ row, files, selection, activePath, look }} />);
  }
  return rows;
}

const TileRow = memo(function TileRow(props: {
  row: number;
  files: readonly GridFile[];
  selection: ReadonlySet<string>;
  activePath: string | undefined;
  look: TouchTileLook;
}): ReactElement {
  const { row, files, selection, activePath, look } = props;
  return (
    <div className="touch-row" style={{ top: row * look.pitch, height: look.pitch }}>
      {files.slice(row * look.columns, (row + 1) * look.columns).map((file) => (
        <MobileFileTile
          key={file.path}
          file={file}
          isSelected={selection.has(file.path)}
          isActive={selection.size === 0 && file.path === activePath}
          look={look}
        />
      ))}
    </div>
  );
});
