import { memo, type ReactElement, type SyntheticEvent } from 'react';
import type { GridFile } from '../../lists/grid-file';
import { FileTile } from './FileTile';
import type { TileLook } from './TileMarks';

interface RowPlace {
  index: number;
  top: number;
  height: number;
}

interface TileRowProps extends RowPlace {
  files: readonly GridFile[];
  columns: number;
  selectedPaths: ReadonlySet<string>;
  activePath?: string;
  highlightedPath: string | null;
  look: TileLook;
}

/** Scrolling draws new rows only: those that stay get the same props again. */
export const TileRow = memo(function TileRow(props: TileRowProps): ReactElement {
  const { index, top, height, files, columns, selectedPaths, highlightedPath, look } = props;
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: the arrow keys move the active file, not the focus
    // biome-ignore lint/a11y/useSemanticElements: a table cannot lay its rows out like this
    <div
      role="row"
      aria-rowindex={index + 1}
      className="tile-row"
      style={{ top, height, gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }}
    >
      {files.map((file) => (
        <FileTile
          key={file.path}
          file={file}
          selected={selectedPaths.has(file.path)}
          active={file.path === props.activePath}
          highlighted={file.path === highlightedPath}
          look={look}
        />
      ))}
    </div>
  );
});

export function HeaderRow({
  top,
  height,
  folder,
  count,
}: RowPlace & { folder: string; count: number }): ReactElement {
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: takes clicks only to keep them from the grid
    // biome-ignore lint/a11y/useFocusableInteractive: as a row of tiles
    // biome-ignore lint/a11y/useSemanticElements: as a row of tiles
    <div
      role="row"
      className="folder-row"
      style={{ top, height }}
      onClick={keepFromGrid}
      onPointerDown={keepFromGrid}
    >
      <span aria-hidden>──</span>
      {/* biome-ignore lint/a11y/useFocusableInteractive: it is only read */}
      {/* biome-ignore lint/a11y/useSemanticElements: as a row of tiles */}
      <span role="rowheader" className="truncate text-foreground" title={folder}>
        {folder}
      </span>
      <span>({count})</span>
      <span className="h-px flex-1 bg-border" />
    </div>
  );
}

export function SeparatorRow({ top, height }: RowPlace): ReactElement {
  return (
    <div aria-hidden className="folder-row" style={{ top, height }} onPointerDown={keepFromGrid}>
      <hr className="w-full" />
    </div>
  );
}

function keepFromGrid(event: SyntheticEvent): void {
  event.stopPropagation();
}
