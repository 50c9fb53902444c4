import { Square } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { DestinationView } from '../../../../common/agencies/deliveries/destinations';
import { useFtpDestinations } from '../../../lib/agencies/deliveries/destinations';
import { filesNotUploadedTo, ftpTargetKey } from '../../../lib/agencies/upload-targets';
import { useFtpDestinationUpload } from '../../../processing/runs/destinations/use-destination-upload';
import { LastRun } from '../../deliveries/cards/UploadCard';
import { FtpDestinationTitle, FtpUploadStatusRow } from '../../deliveries/destinations/FtpDestinationCard';
import { FtpUploadBox } from '../../deliveries/destinations/FtpUploadBox';
import { Button } from '../../ui/button';
import { DialogBody } from '../../ui/dialog';
import type { GridFile } from '../../workspace/lists/grid-file';
import { selectAnew } from '../../workspace/state/selection';
import { useShownFiles, useUploadInputs } from '../in-scope';
import { closeOverlay } from '../phone-state';
import { Sheet } from './Sheet';

export function MobileFtpDestinationsSheet({ listed }: { listed: readonly GridFile[] }): ReactElement {
  const { t } = useTranslation('operate');
  const { destinations } = useFtpDestinations();
  return (
    <Sheet title={t('ftpDestinations.area.caption')} onClose={closeOverlay}>
      <DialogBody className="flex flex-col gap-2">
        {destinations.map((destination) => (
          <MobileFtpDestinationCard key={destination.id} destination={destination} listed={listed} />
        ))}
      </DialogBody>
    </Sheet>
  );
}

function MobileFtpDestinationCard({
  destination,
  listed,
}: {
  destination: DestinationView;
  listed: readonly GridFile[];
}): ReactElement {
  const { t } = useTranslation('operate', { keyPrefix: 'ftpDestinations.card' });
  const shown = useShownFiles();
  const upload = useFtpDestinationUpload(destination, useUploadInputs(listed));
  const selectUnsent = () => {
    const unsent = filesNotUploadedTo(shown, ftpTargetKey(destination.id));
    selectAnew(unsent.map(({ path }) => path));
  };
  return (
    <section aria-label={destination.name} className="flex items-center gap-3 rounded-lg border bg-card p-3">
      <div className="min-w-0 flex-1">
        <div className="flex items-center gap-2 font-medium">
          <FtpDestinationTitle {...destination} />
        </div>
        <FtpUploadStatusRow touch upload={upload} onSelect={selectUnsent} />
        {!upload.running && <LastRun summary={upload.summary} />}
      </div>
      {upload.running ? (
        <Button variant="destructive" disabled={upload.stopping} onClick={upload.stop}>
          <Square aria-hidden />
          {t(upload.stopping ? 'stopping' : 'stop')}
        </Button>
      ) : (
        <Button variant="primary" disabled={!upload.canUpload} onClick={upload.openConfirm}>
          {t('upload') + upload.mobileSuffix}
        </Button>
      )}
      {upload.confirm && (
        <FtpUploadBox className="sheet" destination={destination} upload={upload} box={upload.confirm} />
      )}
    </section>
  );
}
