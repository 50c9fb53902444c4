import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { MuteResult } from '../../../../../common/library/operation-results';
import { Button } from '../../../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../../../ui/dialog';
import { ScrollArea } from '../../../ui/display';
import { videoToolErrorText } from './fps-fix-plan';
import { type OutputMode, OutputModeChoice } from './OutputModeChoice';

export interface MuteAudioDialogProps {
  open: boolean;
  fileCount: number;
  busy: boolean;
  /** Null until a run has ended. */
  results: MuteResult[] | null;
  onConfirm: (replaceOriginal: boolean) => void;
  onClose: () => void;
}

export function MuteAudioDialog(props: MuteAudioDialogProps): ReactElement {
  const { open, fileCount, onClose } = props;
  const { t } = useTranslation('workspace');
  return (
    <Dialog open={open} onClose={onClose} title={t('muteDialog.title', { count: fileCount })}>
      <MuteForm {...props} />
    </Dialog>
  );
}

/** Lives only while the dialog is open: it always starts with the choice that keeps the originals. */
function MuteForm({ busy, results, onConfirm, onClose }: MuteAudioDialogProps): ReactElement {
  const { t } = useTranslation(['workspace', 'common']);
  const [mode, setMode] = useState<OutputMode>('copy');
  return (
    <>
      <DialogBody className="flex flex-col gap-3">
        <p>{mode === 'copy' ? t('muteDialog.bodyCopy') : t('muteDialog.bodyOverride')}</p>
        <p className="text-muted-foreground">{t('muteDialog.noAudioNote')}</p>
        {results ? (
          <ScrollArea tabIndex={0} className="max-h-56 rounded-md border bg-background">
            <ul>
              {results
                .filter(({ ok }) => !ok)
                .map(({ file, error }, at) => (
                  // biome-ignore lint/suspicious/noArrayIndexKey: two folders may hold files of one name
                  <li key={at} className="flex gap-3 border-b px-2 py-1 last:border-0">
                    <span className="min-w-0 flex-1 truncate" title={file}>
                      {file}
                    </span>
                    <span className="max-w-3/5 select-text break-words text-destructive">
                      {videoToolErrorText(error, t)}
                    </span>
                  </li>
                ))}
            </ul>
          </ScrollArea>
        ) : (
          <OutputModeChoice
            mode={mode}
            onChange={setMode}
            disabled={busy}
            copyLabel={t('muteDialog.createCopy')}
            overrideLabel={t('muteDialog.overrideOriginal')}
          />
        )}
      </DialogBody>
      <DialogFooter>
        <Button onClick={onClose}>
          {results || busy ? t('common:button.close') : t('common:button.cancel')}
        </Button>
        {!results && (
          <Button variant="primary" busy={busy} onClick={() => onConfirm(mode === 'override')}>
            {t('muteDialog.confirm')}
          </Button>
        )}
      </DialogFooter>
    </>
  );
}
