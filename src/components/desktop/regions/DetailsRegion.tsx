import { memo, type ReactElement, useEffect } from 'react';
import { registerPendingSettingFlush } from '../../../lib/client/pending-writes';
import { useIsWatching } from '../../../processing/ai/watch';
import { flushPendingEdits } from '../../../processing/edits/pending-edits';
import { useEditorDispatch } from '../../ai/entry-points';
import { RightPanel } from '../../editor/RightPanel';
import { useScreen } from '../../workspace/state/screen-state';
import { useEditedFiles, useFileInFocus } from '../../workspace/state/selection';

interface DetailsRegionProps {
  /** Why the open folder cannot be read now. */
  folderError: Error | null;
}

/** What the right tabs show of the selected files. */
export const DetailsRegion = memo(function DetailsRegion({ folderError }: DetailsRegionProps): ReactElement {
  useEffect(() => registerPendingSettingFlush(flushPendingEdits), []);
  return (
    <RightPanel
      activeTab={useScreen('rightTab')}
      selectedFiles={useEditedFiles(folderError)}
      activeFile={useFileInFocus()}
      isWatching={useIsWatching()}
      aiDispatch={useEditorDispatch()}
    />
  );
});
