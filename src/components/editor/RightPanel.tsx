import { type ReactElement, type ReactNode, useEffect } from 'react';
import type { EnrichedFile } from '../../../common/library';
import { cn } from '../ui/cn';
import { DetailsTab } from './DetailsTab';
import { MetadataEditorSwitch } from './MetadataEditorSwitch';
import { saveAllEdits } from './pending-edits';

export interface RightPanelProps {
  activeTab: 'metadata' | 'ai';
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
      <Slot isActive={activeTab === 'metadata'}>
        <MetadataEditorSwitch selectedFiles={selectedFiles} />
      </Slot>
      <Slot isActive={activeTab === 'ai'}>
        <DetailsTab selectedCount={selectedFiles.length} file={activeFile} />
      </Slot>
    </>
  );
}

function Slot({ isActive, children }: { isActive: boolean; children: ReactNode }): ReactElement {
  return <div className={cn('h-full', !isActive && 'hidden')}>{children}</div>;
}
