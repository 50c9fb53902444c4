import { Image, Pencil } from 'lucide-react';
import { type ReactElement, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import type { EnrichedFile } from '../../../common/library/records';
import { firstUnavailableState, type UnavailableSourceState } from '../../lib/files/sources';
import { useGridEditLock } from '../../lib/view/grid-edit-lock';
import { SourceUnavailableLine } from '../common/source-unavailable';
import { Button } from '../ui/button';
import { EmptyState } from '../ui/display';
import { saveAllEdits, sendPendingEditsAndLeave } from './pending-edits';
import { SingleFileMetadataEditor } from './SingleFileMetadataEditor';
import { MultiFileMetadataEditor } from './several/MultiFileMetadataEditor';

/** What the metadata tab shows for a selection. */
export function MetadataEditorSwitch({ selectedFiles }: { selectedFiles: EnrichedFile[] }): ReactElement {
  const { t } = useTranslation('workspace');
  const { locked } = useGridEditLock();
  useSavesBeforeLeaving();

  const [first] = selectedFiles;
  if (locked) return <MultiFileMetadataEditor files={selectedFiles} />;
  if (!first) return <EmptyState icon={<Image />} title={t('metadata.selectFile')} />;
  if (selectedFiles.length === 1) return <SingleFileMetadataEditor file={first} />;
  return (
    <MultiSelectPlaceholder
      count={selectedFiles.length}
      sourceUnavailable={firstUnavailableState(selectedFiles)}
    />
  );
}

interface MultiSelectPlaceholderProps {
  count: number;
  sourceUnavailable?: UnavailableSourceState;
}

function MultiSelectPlaceholder({ count, sourceUnavailable }: MultiSelectPlaceholderProps): ReactElement {
  const { t } = useTranslation('workspace');
  const { lock } = useGridEditLock();
  return (
    <EmptyState
      title={t('metadata.multiSelectCount', { count })}
      description={sourceUnavailable && <SourceUnavailableLine state={sourceUnavailable} />}
    >
      <Button disabled={sourceUnavailable !== undefined} onClick={lock}>
        <Pencil />
        {t('metadata.editMultiFile', { count })}
      </Button>
    </EmptyState>
  );
}

/** A browser's tab can be closed without asking, and a phone ends pages that nobody looks at. */
function useSavesBeforeLeaving(): void {
  useEffect(() => {
    const saveWhenHidden = () => {
      if (document.visibilityState === 'hidden') saveAllEdits();
    };
    document.addEventListener('visibilitychange', saveWhenHidden);
    window.addEventListener('pagehide', sendPendingEditsAndLeave);
    return () => {
      document.removeEventListener('visibilitychange', saveWhenHidden);
      window.removeEventListener('pagehide', sendPendingEditsAndLeave);
    };
  }, []);
}
