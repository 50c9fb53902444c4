import { Image, Pencil } from 'lucide-react';
import type { ReactElement } from 'react';
import { useTranslation } from 'react-i18next';
import type { EnrichedFile } from '../../../common/library/records';
import { anyFileInAiWork } from '../../lib/agencies/work-scope';
import { firstUnavailableState, type UnavailableSourceState } from '../../lib/files/sources';
import { useGridEditLock } from '../../lib/view/grid-edit-lock';
import type { AiDispatch } from '../../processing/ai/enqueue';
import { LockedAiButton, LockedAiHint, MultiSelectAiHeader } from '../ai/editor-parts';
import { SourceUnavailableLine } from '../common/source-unavailable';
import { Button } from '../ui/button';
import { EmptyState } from '../ui/display';
import { SingleFileMetadataEditor } from './SingleFileMetadataEditor';
import { MultiFileMetadataEditor } from './several/MultiFileMetadataEditor';

export interface EditorAiProps {
  /** Auto is on, and may turn to another folder at any moment. */
  isWatching?: boolean;
  /** Without it the editors offer no AI. */
  aiDispatch?: AiDispatch;
}

/** What the metadata tab shows for a selection. */
export function MetadataEditorSwitch({
  selectedFiles,
  isWatching = false,
  aiDispatch,
}: EditorAiProps & { selectedFiles: EnrichedFile[] }): ReactElement {
  const { t } = useTranslation('workspace');
  const { locked } = useGridEditLock();

  const [first] = selectedFiles;
  if (locked) {
    return (
      <MultiFileMetadataEditor
        files={selectedFiles}
        headerAction={aiDispatch && <LockedAiButton files={selectedFiles} />}
        headerNotice={aiDispatch && <LockedAiHint />}
      />
    );
  }
  if (!first) return <EmptyState icon={<Image />} title={t('metadata.selectFile')} />;
  if (selectedFiles.length === 1) return <SingleFileMetadataEditor file={first} aiDispatch={aiDispatch} />;
  return (
    <div className="flex h-full flex-col">
      {aiDispatch && <MultiSelectAiHeader files={selectedFiles} aiDispatch={aiDispatch} />}
      <MultiSelectPlaceholder
        isWatching={isWatching}
        aiRunning={anyFileInAiWork(selectedFiles, aiDispatch?.activePaths)}
        count={selectedFiles.length}
        sourceUnavailable={firstUnavailableState(selectedFiles)}
      />
    </div>
  );
}

interface MultiSelectPlaceholderProps {
  count: number;
  isWatching: boolean;
  aiRunning: boolean;
  sourceUnavailable?: UnavailableSourceState;
}

function MultiSelectPlaceholder({
  count,
  isWatching,
  aiRunning,
  sourceUnavailable,
}: MultiSelectPlaceholderProps): ReactElement {
  const { t } = useTranslation('workspace');
  const { lock } = useGridEditLock();
  const isBlocked = isWatching || aiRunning || sourceUnavailable !== undefined;
  return (
    <EmptyState
      title={t('metadata.multiSelectCount', { count })}
      className="min-h-0"
      description={
        isBlocked && (
          <>
            {isWatching && <p>{t('metadata.editDisabledWhileWatching')}</p>}
            {aiRunning && <p>{t('metadata.editDisabledWhileAiRunning')}</p>}
            {sourceUnavailable && <SourceUnavailableLine state={sourceUnavailable} />}
          </>
        )
      }
    >
      <Button disabled={isBlocked} onClick={lock}>
        <Pencil />
        {t('metadata.editMultiFile', { count })}
      </Button>
    </EmptyState>
  );
}
