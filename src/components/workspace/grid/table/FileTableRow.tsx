import { memo, type ReactElement } from 'react';
import { TRACKED_AGENCIES } from '../../../../../common/agencies/agencies';
import { agencyBadgeStatus, type GlyphStatus } from '../../../../lib/agencies/statuses/file-status';
import { statusFacetWord } from '../../../../lib/agencies/statuses/status-facets';
import { formatDuration } from '../../../../lib/text/format';
import type { Translate } from '../../../../lib/text/i18n';
import { cn } from '../../../ui/cn';
import { type GridFile, mediaBadgeInfo } from '../grid-file';
import { ProcessingBadge } from '../ProcessingBadge';
import { useThumbnail } from '../thumbnails/use-thumbnail';
import { formatModifiedTime, formatTableFileSize } from './table-columns';
import '../../../statuses/statuses.css';

export interface FileTableRowProps {
  file: GridFile;
  /** Its place in the list; the first is 0. */
  index: number;
  top: number;
  selected: boolean;
  typeBadgeLabel?: string;
  t: Translate;
}

/** Hears no events: the table finds the row by its index. Its columns follow those of the table by style alone. */
export const FileTableRow = memo(function FileTableRow(props: FileTableRowProps): ReactElement {
  const { file, index, top, selected, typeBadgeLabel, t } = props;
  const { frame } = useThumbnail(file);
  const type = mediaBadgeInfo(file, typeBadgeLabel).label;
  const readiness = t(file.metadataComplete ? 'common:status.complete' : 'common:status.incomplete');
  return (
    <tr
      aria-rowindex={index + 2}
      aria-selected={selected}
      data-index={index}
      className={cn('file-row', index % 2 === 1 && 'file-row-odd', selected && 'file-row-selected')}
      style={{ top }}
    >
      <td className="cell-thumb">
        <div ref={frame} className="thumb" />
      </td>
      <td className="cell-name truncate" title={file.name}>
        {file.name}
      </td>
      <td className="truncate" title={type}>
        {type}
      </td>
      <td className="cell-center">
        <span
          role="img"
          aria-label={readiness}
          title={readiness}
          className={cn('ready-dot', file.metadataComplete ? 'tile-mark-good' : 'tile-mark-bad')}
        />
      </td>
      <td className="cell-right">
        {file.mediaType === 'video' && file.duration !== undefined && formatDuration(file.duration)}
      </td>
      <td className="cell-right">{formatTableFileSize(file.size)}</td>
      <td className="cell-right truncate">{formatModifiedTime(file.modifiedTime)}</td>
      {TRACKED_AGENCIES.map((agency) => (
        <AgencyStatusCell key={agency} status={agencyBadgeStatus(file, agency)} t={t} />
      ))}
      <td className="cell-center">
        {file.processingState && <ProcessingBadge state={file.processingState} variant="table" t={t} />}
      </td>
    </tr>
  );
});

function AgencyStatusCell({ status, t }: { status?: GlyphStatus; t: Translate }): ReactElement {
  if (!status) return <td className="cell-center">—</td>;
  return (
    <td className={`cell-center status-text status-${status} truncate`}>{statusFacetWord(status, t)}</td>
  );
}
