import { type ReactElement, useEffect } from 'react';
import type { EnrichedFile } from '../../../common/library/records';
import { TabPanel } from '../ui/tabs';
import { DetailsTab } from './DetailsTab';
import { MetadataEditorSwitch } from './MetadataEditorSwitch';
import { saveAllEdits } from './pending-edits';

export interface RightPanelProps {
  activeTab: string;
  /** The selection of the grid. */
  selectedFiles: EnrichedFile[];
  /** The file in focus. */
  activeFile: EnrichedFile | null;
}

/** The panels under the right tabs. All stay as they are while another is in front. */
export function RightPanel({ activeTab, selectedFiles, activeFile }: RightPanelProps): ReactElement {
  // biome-ignore lint/correctness/useExhaustiveDependencies: whichever tab it is, the one before was left
  useEffect(saveAllEdits, [activeTab]);
  return (
    <>
      <TabPanel value="metadata" keepMounted>
        <MetadataEditorSwitch selectedFiles={selectedFiles} />
      </TabPanel>
      <TabPanel value="ai" keepMounted>
        <DetailsTab selectedCount={selectedFiles.length} file={activeFile} />
      </TabPanel>
    </>
  );
}
