import { CornerLeftUp } from 'lucide-react';
import { type ReactElement, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { isFolderNotFoundError } from '../../../lib/folders/listing/folder-contents';
import { useGridEditLock } from '../../../lib/view/grid-edit-lock';
import { useIsWatching } from '../../../processing/ai/watch';
import { useEditorDispatch } from '../../ai/entry-points';
import { MetadataEditorSwitch } from '../../editor/MetadataEditorSwitch';
import { Button } from '../../ui/button';
import { DialogBody } from '../../ui/dialog';
import { HintFields, NoHints, SaveMark } from '../../workspace/files/hints/FolderDataPanel';
import { useFolderHints } from '../../workspace/files/hints/use-folder-hints';
import { guarded } from '../../workspace/state/questions';
import { useScreen } from '../../workspace/state/screen-state';
import { useEditedInScope } from '../in-scope';
import { closeOverlay } from '../phone-state';
import { Sheet } from './Sheet';

/** What the folder tells the AI. It saves by itself, at the latest when it closes. */
export function MobileFolderDataSheet({ folder }: { folder: string }): ReactElement {
  const { t } = useTranslation('workspace');
  const hints = useFolderHints(folder);
  return (
    <Sheet
      title={`${t('folderData.aiHints')} (data.txt)`}
      onClose={closeOverlay}
      actions={
        <>
          <SaveMark status={hints.saveStatus} />
          <Button
            size="sm"
            title={t('folderData.copyFromParent')}
            disabled={!hints.values}
            busy={hints.isBusy('copy-from-parent')}
            onClick={hints.copyFromParent}
          >
            <CornerLeftUp aria-hidden />
            {t('folderData.parent')}
          </Button>
        </>
      }
    >
      <DialogBody>
        {hints.values ? (
          <HintFields hints={hints} values={hints.values} selectedFilePath={null} />
        ) : (
          <NoHints hints={hints} />
        )}
      </DialogBody>
    </Sheet>
  );
}

/** Edits of several files wait for their Save button, so closing asks about them. */
const closeEditor = guarded(closeOverlay);

export function MobilePropertiesSheet({ folderError }: { folderError: Error | null }): ReactElement {
  const { t } = useTranslation('workspace');
  const files = useEditedInScope(folderError);
  const isFolderGone = isFolderNotFoundError(folderError);
  const isFolderKnown = useScreen('shownFiles') !== null;
  // Edits of several files are the user's to give up, even when all of these are gone.
  const { locked } = useGridEditLock();
  const isNothingLeft = !locked && (isFolderGone || (isFolderKnown && files.length === 0));
  useEffect(() => {
    if (isNothingLeft) closeOverlay();
  }, [isNothingLeft]);
  return (
    <Sheet className="sheet h-[85dvh]" title={t('properties.metadata')} onClose={closeEditor}>
      <div className="min-h-0 flex-1 overflow-y-auto">
        <MetadataEditorSwitch
          selectedFiles={files}
          isWatching={useIsWatching()}
          aiDispatch={useEditorDispatch()}
        />
      </div>
    </Sheet>
  );
}
