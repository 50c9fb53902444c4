import { type ReactElement, useEffect } from 'react';
import type { EnrichedFile } from '../../../common/library/records';
import { saveAllEdits } from '../../processing/edits/pending-edits';
import { AiPanelErrorBoundary } from '../ai/AiPanelErrorBoundary';
import { ReportTab } from '../report/ReportTab';
import { TabPanel } from '../ui/tabs';
import { AiDetailsTab } from './AiDetailsTab';
import { type EditorAiProps, MetadataEditorSwitch } from './MetadataEditorSwitch';

interface RightPanelProps extends EditorAiProps {
  activeTab: string;
  /** The selection of the grid. */
  selectedFiles: EnrichedFile[];
  /** The file in focus. */
  activeFile: EnrichedFile | null;
}

/** The panels under the right tabs. All stay as they are while another is in front. */
export function RightPanel({ activeTab, selectedFiles, activeFile, ...ai }: RightPanelProps): ReactElement {
  // biome-ignore lint/correctness/useExhaustiveDependencies: whichever tab it is, the one before was left
  useEffect(saveAllEdits, [activeTab]);
  return (
    <>
      <TabPanel value="metadata" keepMounted>
        <MetadataEditorSwitch selectedFiles={selectedFiles} {...ai} />
      </TabPanel>
      <TabPanel value="ai" keepMounted>
        <AiPanelErrorBoundary>
          <AiDetailsTab selectedCount={selectedFiles.length} file={activeFile} />
        </AiPanelErrorBoundary>
      </TabPanel>
      <ReportTab isActive={activeTab === 'ms-report'} />
    </>
  );
}
