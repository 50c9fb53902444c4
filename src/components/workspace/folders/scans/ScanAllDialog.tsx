import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../../../ui/dialog';
import { Progress } from '../../../ui/display';
import { useScanAllStream } from './scan-all-stream';
import { ScanCount, ScanDetails, ScanIcon, scanShare, useScanHeadline } from './scan-progress';

interface ScanAllDialogProps {
  folderPath: string;
  isNew?: boolean;
  onClose: () => void;
}

/** Reads everything below a folder while the user watches. */
export function ScanAllDialog(props: ScanAllDialogProps): ReactElement {
  return <RunningScan key={props.folderPath} {...props} />;
}

function RunningScan({ folderPath, isNew, onClose }: ScanAllDialogProps): ReactElement {
  const { t } = useTranslation('workspace');
  const state = useScanAllStream(folderPath, { isNew });
  const headline = useScanHeadline(state);
  const isOver = state.done || state.failed;
  return (
    <Dialog
      open
      width={384}
      closeButton={false}
      onClose={onClose}
      title={
        <span role={state.failed ? 'alert' : undefined} className="flex items-center gap-2">
          <ScanIcon state={state} />
          {headline}
        </span>
      }
    >
      <DialogBody className="flex flex-col gap-2">
        <div className="truncate text-sm text-muted-foreground" title={folderPath}>
          {folderPath}
        </div>
        {state.total > 0 && (
          <>
            <Progress value={scanShare(state)} label={headline} />
            <ScanCount state={state} />
          </>
        )}
        <ScanDetails state={state} />
      </DialogBody>
      <DialogFooter>
        <Button variant={isOver ? 'primary' : 'secondary'} onClick={onClose}>
          {t(isOver ? 'common:button.close' : 'common:button.cancel')}
        </Button>
      </DialogFooter>
    </Dialog>
  );
}
