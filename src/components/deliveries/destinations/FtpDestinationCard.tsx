import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { type DestinationView, PROTOCOL_WORD } from '../../../../common/agencies/deliveries/destinations';
import { FTP_DESTINATION_COLORS } from '../../../lib/agencies/agency-colors';
import { ftpTargetKey } from '../../../lib/agencies/upload-targets';
import {
  type FtpDestinationUpload,
  useFtpDestinationUpload,
} from '../../../processing/runs/destinations/use-destination-upload';
import { Badge } from '../../ui/display';
import { UploadActionButton } from '../cards/UploadActionButton';
import { type CardInputs, UploadCard } from '../cards/UploadCard';
import { UploadStatusLine } from '../cards/UploadStatusLine';
import { FtpUploadBox } from './FtpUploadBox';

export function FtpDestinationCard({
  destination,
  inputs,
}: {
  destination: DestinationView;
  inputs: CardInputs;
}): ReactElement {
  const { t } = useTranslation('operate');
  const { id, name } = destination;
  const { onSelectNotUploaded } = inputs;
  const upload = useFtpDestinationUpload(destination, inputs);
  return (
    <>
      <UploadCard
        name={name}
        colors={FTP_DESTINATION_COLORS}
        running={upload.running}
        summary={upload.summary}
        title={<FtpDestinationTitle {...destination} />}
        button={
          <UploadActionButton
            action={{
              id: 'upload',
              label: t('ftpDestinations.card.upload'),
              hint: t('ftpDestinations.card.hint.upload'),
              count: upload.countLabel,
              enabled: upload.canUpload,
              run: upload.openConfirm,
            }}
            chooseActionLabel={t('ftpDestinations.card.chooseAction', { name })}
            running={upload.running}
            stopping={upload.stopping}
            stop={upload.stop}
            stopLabel={t(upload.stopping ? 'ftpDestinations.card.stopping' : 'ftpDestinations.card.stop')}
            stopHint={t('ftpDestinations.card.hint.stop')}
          />
        }
        status={
          <FtpUploadStatusRow
            upload={upload}
            onSelect={onSelectNotUploaded && (() => onSelectNotUploaded(ftpTargetKey(id)))}
          />
        }
      />
      {upload.confirm && <FtpUploadBox destination={destination} upload={upload} box={upload.confirm} />}
    </>
  );
}

export function FtpDestinationTitle({
  name,
  protocol,
}: Pick<DestinationView, 'name' | 'protocol'>): ReactElement {
  return (
    <>
      <span className="truncate" title={name}>
        {name}
      </span>
      <Badge className="flex-none">{PROTOCOL_WORD[protocol]}</Badge>
    </>
  );
}

interface FtpUploadStatusRowProps {
  upload: FtpDestinationUpload;
  onSelect?: () => void;
  touch?: boolean;
}

export function FtpUploadStatusRow({ upload, onSelect, touch }: FtpUploadStatusRowProps): ReactElement {
  const { running, progress, selectedCount, spansFolders } = upload;
  const count = upload.targets.length;
  const nothingSelected = selectedCount === 0;
  const nothingToUpload = nothingSelected && onSelect !== undefined && count === 0;
  return (
    <UploadStatusLine
      running={running}
      progress={progress}
      nothingSelected={nothingSelected}
      notUploaded={{
        count,
        selectedCount,
        onSelect,
        primaryDisabled: !upload.canUpload,
        nothingToUpload,
        spansFolders,
      }}
      touch={touch}
    />
  );
}
