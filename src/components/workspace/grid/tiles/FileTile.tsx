import { FileX } from 'lucide-react';
import { memo, type ReactElement } from 'react';
import { sourceUnavailableMessageKey } from '../../../../lib/files/sources';
import { cn } from '../../../ui/cn';
import type { GridFile } from '../../lists/grid-file';
import { ThumbnailImage } from '../thumbnails/Thumbnail';
import { useThumbnail } from '../thumbnails/use-thumbnail';
import { type TileLook, TileMarks, type TileMarksProps } from './TileMarks';

interface FileTileProps {
  file: GridFile;
  selected: boolean;
  /** It is the file in the preview. */
  active?: boolean;
  /** Draws the eye to a file that the grid has just scrolled to. */
  highlighted: boolean;
  look: TileLook;
}

/**
 * One file of the grid. It hears no events: the grid does, and finds the tile by its path. So a tile has
 * nothing to render for unless its own file, its selection or the common look changes.
 */
export const FileTile = memo(function FileTile(props: FileTileProps): ReactElement {
  const { file, selected, highlighted } = props;
  return (
    // biome-ignore lint/a11y/useFocusableInteractive: the arrow keys move the active file, not the focus
    // biome-ignore lint/a11y/useSemanticElements: a table cannot lay its rows out like this
    <div
      role="gridcell"
      aria-selected={selected}
      aria-current={props.active || undefined}
      id={props.active ? file.path : undefined}
      data-file-path={file.path}
      draggable={file.__state !== 'pending'}
      className={cn('tile', selected && 'tile-selected', highlighted && 'tile-highlighted')}
    >
      <TileContent {...props} />
    </div>
  );
});

function TileContent({ file, look }: FileTileProps): ReactElement {
  if (file.__state === 'pending') {
    return (
      <>
        <div className="tile-picture tile-pending" />
        <div className="tile-name tile-pending w-2/3" />
      </>
    );
  }
  return (
    <>
      {file.__state === 'error' ? (
        <div className="tile-picture">
          <div className="thumb-cover">
            <FileX size={24} aria-hidden />
          </div>
        </div>
      ) : (
        <TilePicture file={file} look={look} />
      )}
      <div
        className={cn('tile-name', !fitsOnLine(file.name, look.nameLength) && 'truncate')}
        title={file.name}
      >
        {file.name}
      </div>
    </>
  );
}

function TilePicture({ file, look }: TileMarksProps): ReactElement {
  const thumbnail = useThumbnail(file, look.pictureSize);
  const away = file.sourceUnavailable;
  return (
    <div
      className={cn('tile-picture', file.mediaType === 'video' && 'tile-film', away && 'tile-away')}
      title={away && look.t(sourceUnavailableMessageKey(away))}
    >
      <ThumbnailImage thumbnail={thumbnail} name={file.name} fallback={look.t('grid.noPreview')} />
      <TileMarks file={file} look={look} />
    </div>
  );
}

/**
 * A guess, with the margin of the tile as reserve. Cutting a text off is dear: the browser keeps account of every
 * clipped box, and with hundreds of them scrolling is no longer smooth.
 */
function fitsOnLine(name: string, length: number): boolean {
  const isLatin = /^[ -~]*$/.test(name);
  return (isLatin ? name.length : name.length * 2) <= length;
}
