import { memo, type ReactElement, useEffect } from 'react';
import { registerPendingSettingFlush } from '../../../lib/client/pending-writes';
import { useIsWatching } from '../../../processing/ai/watch';
import { flushPendingEdits } from '../../../processing/edits/pending-edits';
import { useEditorDispatch } from '../../ai/entry-points';
import { RightPanel } from '../../editor/RightPanel';
import { useScreen } from '../../workspace/state/screen-state';
import { useSelectedFiles } from '../../workspace/state/selection';

/** What the right tabs show of the selected files. */
export const DetailsRegion = memo(function DetailsRegion(): ReactElement {
  useEffect(() => registerPendingSettingFlush(flushPendingEdits), []);
  return (
    <RightPanel
      activeTab={useScreen('rightTab')}
      selectedFiles={useSelectedFiles()}
      activeFile={useScreen('activeFile')}
      isWatching={useIsWatching()}
      aiDispatch={useEditorDispatch()}
    />
  );
});
