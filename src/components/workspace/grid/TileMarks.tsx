import { Film, LoaderCircle, TriangleAlert } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { isDurationOutOfRange } from '../../../../common/video-duration';
import { formatDuration } from '../../../lib/text/format';
import { cn } from '../../ui/cn';
import { type FlagColors, type GridFile, mediaBadgeInfo } from './grid-file';

/** What all tiles of a grid share. One object, so that a tile sees at a glance whether anything changed. */
export interface TileLook {
  typeBadgeLabel?: string;
  typeBadgeColor?: string;
  flagColors?: Partial<FlagColors>;
  /** The accepted length of a video, in seconds. */
  videoMinSec: number;
  videoMaxSec: number;
}

/** The small marks over a thumbnail: what the file is, and whether it is fit to be submitted. */
export function TileMarks({
  file,
  look,
  hasPicture,
}: {
  file: GridFile;
  look: TileLook;
  hasPicture: boolean;
}): ReactElement {
  const { label, color } = mediaBadgeInfo(file, look.typeBadgeLabel, look.typeBadgeColor, look.flagColors);
  return (
    <>
      <span className="tile-marks-top">
        <ReadinessMark complete={file.metadataComplete} />
      </span>
      <span className="tile-marks-bottom">
        <span className="tile-mark truncate" style={{ background: color }} title={label}>
          {label}
        </span>
        {file.mediaType === 'video' && hasPicture && <DurationMark duration={file.duration} look={look} />}
      </span>
    </>
  );
}

function ReadinessMark({ complete }: { complete: boolean | null }): ReactElement {
  const { t } = useTranslation('common');
  if (complete === null) {
    return (
      <span className="tile-mark tile-mark-unread" title={t('status.waiting')}>
        <LoaderCircle aria-hidden />
      </span>
    );
  }
  return (
    <span
      className={cn('tile-mark', complete ? 'tile-mark-ready' : 'tile-mark-incomplete')}
      title={t(complete ? 'status.complete' : 'status.incomplete')}
    >
      {complete ? 'Rdy' : '!Rdy'}
    </span>
  );
}

function DurationMark({ duration, look }: { duration?: number; look: TileLook }): ReactElement {
  const { videoMinSec, videoMaxSec } = look;
  if (isDurationOutOfRange(duration, videoMinSec, videoMaxSec)) {
    return (
      <span className="tile-mark tile-mark-incomplete ms-auto">
        <TriangleAlert aria-hidden />
        {duration === undefined ? '?' : Math.round(duration)}s
      </span>
    );
  }
  return (
    <span className="tile-mark tile-mark-duration ms-auto">
      <Film aria-hidden />
      {formatDuration(duration ?? 0)}
    </span>
  );
}
