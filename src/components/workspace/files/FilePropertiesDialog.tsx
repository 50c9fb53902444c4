import type { ReactElement, ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { MediaType } from '../../../../common/library/records';
import { useReadyMinKeywords, wordReadiness } from '../../../lib/files/readiness';
import { formatDuration } from '../../../lib/text/format';
import type { Translate } from '../../../lib/text/i18n';
import { AgencyFileIdRows } from '../../statuses/AgencyFileIdRows';
import { Button } from '../../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../../ui/dialog';
import type { GridFile } from '../lists/grid-file';

const MEDIA_TYPE_LABELS: Readonly<Record<MediaType, string>> = {
  photo: 'properties.photo',
  video: 'properties.video',
  raw: 'properties.rawImage',
};

interface FilePropertiesDialogProps {
  file: GridFile;
  onClose: () => void;
}

export function FilePropertiesDialog({ file, onClose }: FilePropertiesDialogProps): ReactElement {
  const { t } = useTranslation(['workspace', 'common']);
  const minKeywords = useReadyMinKeywords();
  return (
    <Dialog
      open
      onClose={onClose}
      title={
        <span className="block truncate" title={file.name}>
          {file.name}
        </span>
      }
    >
      <DialogBody>
        <dl className="grid grid-cols-[auto_1fr] gap-x-4 gap-y-1.5">
          {propertyRows(file, minKeywords, t).map(([label, value]) => (
            <PropertyRow key={label} label={label}>
              {value}
            </PropertyRow>
          ))}
          <AgencyFileIdRows file={file} variant="properties" />
        </dl>
      </DialogBody>
      <DialogFooter>
        <Button onClick={onClose}>{t('common:button.close')}</Button>
      </DialogFooter>
    </Dialog>
  );
}

function PropertyRow({ label, children }: { label: string; children: ReactNode }): ReactElement {
  return (
    <>
      <dt className="text-muted-foreground">{label}</dt>
      <dd className="min-w-0 select-text wrap-anywhere">{children}</dd>
    </>
  );
}

type Row = [label: string, value: string];

function propertyRows(file: GridFile, minKeywords: number, t: Translate): Row[] {
  const typeKey = MEDIA_TYPE_LABELS[file.mediaType];
  // Search results do not tell it; "0 B" would read as a broken file.
  const isSizeKnown = file.size > 0 || file.__state === undefined;
  return [
    [t('properties.fileName'), file.name],
    [t('common:label.path'), file.path],
    [t('common:label.type'), typeKey ? t(typeKey) : file.mediaType],
    ...(file.mediaType === 'video' ? videoRows(file, t) : []),
    ...(isSizeKnown ? [[t('common:label.size'), formatFileSize(file.size)] satisfies Row] : []),
    [t('table.modified'), formatLocalDateTime(file.modifiedTime)],
    [t('properties.created'), formatLocalDateTime(file.createdTime)],
    [t('properties.metadata'), wordReadiness(file, minKeywords, t)],
  ];
}

function videoRows(file: GridFile, t: Translate): Row[] {
  const { duration, videoWidth, videoHeight, videoCodec, videoFps, videoBitrate, shotSpeed } = file;
  const rows: (Row | false)[] = [
    duration !== undefined && [t('properties.duration'), formatDuration(duration)],
    !!videoWidth && !!videoHeight && [t('properties.resolution'), `${videoWidth}×${videoHeight}`],
    !!videoCodec && [t('properties.codec'), videoCodec.toUpperCase()],
    !!videoFps && [t('properties.frameRate'), `${videoFps} fps`],
    !!videoBitrate && [t('properties.bitrate'), `${(videoBitrate / 1_000_000).toFixed(1)} Mbps`],
    [t('properties.shotSpeed'), shotSpeed || t('properties.realTime')],
  ];
  return rows.filter((row) => row !== false);
}

const UNITS = [
  { name: 'KB', bytes: 1024, decimals: 1 },
  { name: 'MB', bytes: 1024 ** 2, decimals: 1 },
  { name: 'GB', bytes: 1024 ** 3, decimals: 2 },
];

function formatFileSize(bytes: number): string {
  const unit = UNITS.findLast((unit) => bytes >= unit.bytes);
  return unit ? `${(bytes / unit.bytes).toFixed(unit.decimals)} ${unit.name}` : `${bytes} B`;
}

function formatLocalDateTime(milliseconds: number): string {
  return new Date(milliseconds).toLocaleString();
}
