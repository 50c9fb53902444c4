import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { CSV_FTP_FORMATS, type CsvFtpFormat } from '../../../../common/agencies/content-type';
import { type DestinationView, PROTOCOL_WORD } from '../../../../common/agencies/deliveries/destinations';
import { CSV_AGENCY_LABELS } from '../../../lib/agencies/deliveries/csv-export';
import { listingNote, useRemoteFolders } from '../../../lib/agencies/deliveries/remote-folders';
import type { FtpDestinationUpload } from '../../../processing/runs/destinations/use-destination-upload';
import type { UploadSnapshot } from '../../../processing/runs/use-upload-targets';
import { Button } from '../../ui/button';
import { Checkbox } from '../../ui/choices';
import { Dialog, DialogBody, DialogFooter } from '../../ui/dialog';
import { Select } from '../../ui/select';
import { RemoteFolderBrowser } from './RemoteFolderBrowser';

interface FtpUploadBoxProps {
  destination: DestinationView;
  upload: FtpDestinationUpload;
  box: UploadSnapshot;
  /** For a layout that draws its dialogs in another way. */
  className?: string;
}

interface CsvChoice {
  on: boolean;
  format?: CsvFtpFormat;
}

/** Asks into which folder of the server the files go. Mounted only while it asks: each opening lists afresh. */
export function FtpUploadBox({ destination, upload, box, className }: FtpUploadBoxProps): ReactElement {
  const { t } = useTranslation('operate');
  const { id, name, host, protocol } = destination;
  const remote = useRemoteFolders(id);
  const [csv, setCsv] = useState<CsvChoice>(destination.csv ?? { on: false });
  const chosenCsv = csv.on && csv.format ? { format: csv.format } : null;
  const path = remote.listing?.path;
  const count = box.names.length;
  const title = t('ftpDestinations.box.title', { count, name });
  const note = listingNote(t, remote, destination.lastFolder !== undefined);
  const isUnreachable = !remote.listing && remote.error !== null;

  return (
    <Dialog
      open
      onClose={upload.closeConfirm}
      closeButton={false}
      className={className}
      title={
        <span className="block truncate text-base" title={title}>
          {title}
        </span>
      }
      description={`${host} · ${PROTOCOL_WORD[protocol]}`}
    >
      <DialogBody className="flex flex-col gap-2.5">
        {note && <div className="text-sm wrap-anywhere text-muted-foreground">{note}</div>}
        <ErrorLine text={remote.error} />
        {!isUnreachable && (
          <>
            <RemoteFolderBrowser
              listing={remote.listing}
              loading={remote.isLoading}
              connectingText={t('ftpDestinations.box.connecting', { host })}
              onGo={remote.go}
            />
            <FtpCsvChoice csv={csv} onChange={setCsv} />
            <div className="font-medium wrap-anywhere">
              {t(chosenCsv ? 'ftpDestinations.box.intoCsv' : 'ftpDestinations.box.into', {
                count,
                path: path ?? '…',
              })}
            </div>
            <div className="text-sm text-muted-foreground">{t('ftpDestinations.box.replaces')}</div>
            {box.leftOutCount > 0 && (
              <div className="text-sm text-muted-foreground">
                {t('ftpDestinations.box.leftOut', { count: box.leftOutCount, name })}
              </div>
            )}
            <ErrorLine text={upload.startError} />
          </>
        )}
      </DialogBody>
      <DialogFooter>
        <Button onClick={upload.closeConfirm}>{t('common:button.cancel')}</Button>
        <Button
          variant="primary"
          busy={upload.starting}
          disabled={!path || remote.isLoading || (csv.on && !chosenCsv)}
          onClick={() => path && void upload.start(path, chosenCsv)}
        >
          {t('ftpDestinations.box.upload')}
        </Button>
      </DialogFooter>
    </Dialog>
  );
}

function ErrorLine({ text }: { text: string | null }): ReactElement | null {
  return text === null ? null : (
    <div role="alert" className="text-sm wrap-anywhere text-destructive">
      {text}
    </div>
  );
}

function FtpCsvChoice({
  csv,
  onChange,
}: {
  csv: CsvChoice;
  onChange: (csv: CsvChoice) => void;
}): ReactElement {
  const { t } = useTranslation('operate');
  const options = CSV_FTP_FORMATS.map((value) => ({
    value,
    label: t('ftpDestinations.csv.option', { agency: CSV_AGENCY_LABELS[value] }),
  }));
  return (
    <div className="flex flex-col gap-1">
      <div className="flex min-h-7 items-center justify-between gap-3">
        <Checkbox checked={csv.on} onCheckedChange={(on) => onChange({ ...csv, on })}>
          {t('ftpDestinations.csv.tick')}
        </Checkbox>
        {csv.on && (
          <Select
            className="w-48"
            label={t('ftpDestinations.csv.format')}
            placeholder={t('ftpDestinations.csv.choose')}
            value={csv.format}
            onValueChange={(format) => onChange({ ...csv, format })}
            options={options}
          />
        )}
      </div>
      {csv.on && (
        <div className="text-xs text-muted-foreground">
          {t(csv.format ? 'ftpDestinations.csv.hint' : 'ftpDestinations.csv.hintChoose')}
        </div>
      )}
    </div>
  );
}
