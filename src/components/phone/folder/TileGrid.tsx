import {
  type CSSProperties,
  type ReactElement,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { useTranslation } from 'react-i18next';
import { agencyKey } from '../../../../common/agencies/agencies';
import { useAgencyEnabled } from '../../../lib/settings/settings';
import { useLatest } from '../../../lib/view/use-latest';
import type { GridFile } from '../../workspace/grid/grid-file';
import { toggleInSet } from '../../workspace/lists/filter';
import { screen, useScreen } from '../../workspace/state/screen-state';
import { select } from '../../workspace/state/selection';
import { phone } from '../phone-state';
import { MobileFileTile, type TouchTileLook } from './MobileFileTile';
import { attachTileGestures, type TileActions } from './tile-gestures';

/** Rows beyond each edge: a flick runs ahead of the page's script. */
const SPARE_ROWS = 4;

const TILE_ACTIONS: TileActions = {
  isSelecting: () => screen.get().selection.size > 0,
  onToggle(path) {
    select(toggleInSet(screen.get().selection, path));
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

export interface TileGridProps extends Omit<TouchTileLook, 'pitch' | 'isAgencyEnabled' | 't'> {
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
  const selection = useScreen('selection');
  const activePath = useScreen('activeFile')?.path;
  const grid = useRef<HTMLDivElement>(null);
  const [{ pitch, firstRow, rowCount }, setView] = useState({ pitch: 0, firstRow: 0, rowCount: 0 });

  useLayoutEffect(() => {
    const element = grid.current;
    const scroller = element?.parentElement;
    if (!element || !scroller) return;
    const measure = () => {
      const pitch = element.clientWidth / columns;
      if (pitch === 0) return;
      const firstRow = Math.max(0, Math.floor((scroller.scrollTop - element.offsetTop) / pitch) - SPARE_ROWS);
      const rowCount = Math.ceil(scroller.clientHeight / pitch) + 2 * SPARE_ROWS + 1;
      setView((last) =>
        last.pitch === pitch && last.firstRow === firstRow && last.rowCount === rowCount
          ? last
          : { pitch, firstRow, rowCount },
      );
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(scroller);
    scroller.addEventListener('scroll', measure, { passive: true });
    return () => {
      observer.disconnect();
      scroller.removeEventListener('scroll', measure);
    };
  }, [columns]);

  useEffect(() => (grid.current ? attachTileGestures(grid.current, TILE_ACTIONS) : undefined), []);

  const scrollToFile = useLatest((path: string) => {
    const index = files.findIndex((file) => file.path === path);
    const top = (grid.current?.offsetTop ?? 0) + (Math.floor(index / columns) - 1) * pitch;
    if (index >= 0) grid.current?.parentElement?.scrollTo({ top });
  });
  useEffect(() => {
    const onAsked = (event: Event) => scrollToFile.current((event as CustomEvent<string>).detail);
    window.addEventListener('scroll-to-file', onAsked);
    return () => window.removeEventListener('scroll-to-file', onAsked);
  }, []);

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
  const from = firstRow * columns;
  const height = Math.ceil(files.length / columns) * pitch;
  return (
    <div
      ref={grid}
      className="holdable relative"
      style={{ height, '--ring-color': typeBadgeColor } as CSSProperties}
    >
      {files.slice(from, from + rowCount * columns).map((file, at) => (
        <MobileFileTile
          key={file.path}
          file={file}
          index={from + at}
          isSelected={selection.has(file.path)}
          isActive={selection.size === 0 && file.path === activePath}
          look={look}
        />
      ))}
    </div>
  );
}
