import { Check } from 'lucide-react';
import { memo, type ReactElement } from 'react';
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import type { Translate } from '../../../lib/text/i18n';
import { ScheduleClockBadge } from '../../schedule/ScheduleClockBadge';
import { AgencyStatusBadges } from '../../statuses/AgencyStatusBadges';
import { ProcessingBadge } from '../../workspace/grid/ProcessingBadge';
import { ThumbnailImage } from '../../workspace/grid/thumbnails/Thumbnail';
import { useThumbnail } from '../../workspace/grid/thumbnails/use-thumbnail';
import { type FlagColors, type GridFile, mediaBadgeInfo } from '../../workspace/lists/grid-file';
import '../../workspace/grid/grid.css';

export const TILE_PICTURE_SIZE = 200;
const GAP_PX = 2;

/** What all tiles share; one object, so that a tile sees at a glance whether anything changed. */
export interface TouchTileLook {
  columns: number;
  /** From one tile's edge to the next one's. */
  pitch: number;
  typeBadgeLabel?: string;
  typeBadgeColor: string;
  flagColors: FlagColors;
  isAgencyEnabled: (agency: TrackedAgency) => boolean;
  t: Translate;
}

interface MobileFileTileProps {
  file: GridFile;
  isSelected: boolean;
  isActive: boolean;
  look: TouchTileLook;
}

/** It hears no events: the grid does, and finds it by its path. Its name is its picture's, then its marks. */
export const MobileFileTile = memo(function MobileFileTile(props: MobileFileTileProps): ReactElement {
  const { file, isSelected, isActive, look } = props;
  const { pitch, t } = look;
  const thumbnail = useThumbnail(file, TILE_PICTURE_SIZE);
  const badge = mediaBadgeInfo(file, look.typeBadgeLabel, look.typeBadgeColor, look.flagColors);
  const side = pitch - GAP_PX;
  return (
    <button
      type="button"
      className="touch-tile"
      data-filepath={file.path}
      aria-pressed={isSelected}
      aria-current={isActive || undefined}
      style={{ width: side, height: side }}
    >
      <ThumbnailImage
        thumbnail={thumbnail}
        name={file.name}
        fallback={<span className="p-1 text-2xs break-all">{file.name}</span>}
      />
      <AgencyStatusBadges file={file} size="sm" t={t} />
      {(file.scheduled || file.processingState) && (
        <span className="flex items-start self-start justify-self-end">
          <ScheduleClockBadge file={file} isAgencyEnabled={look.isAgencyEnabled} t={t} />
          {file.processingState && <ProcessingBadge state={file.processingState} variant="tile" t={t} />}
        </span>
      )}
      <span className="tile-mark tile-mark-type" style={{ background: badge.color }}>
        {badge.label}
      </span>
      {isSelected && (
        <span className="grid place-items-center bg-primary/30">
          <Check
            aria-hidden
            strokeWidth={3}
            className="size-7 rounded-full bg-primary p-1.5 text-primary-foreground ring-2 ring-white"
          />
        </span>
      )}
    </button>
  );
});
