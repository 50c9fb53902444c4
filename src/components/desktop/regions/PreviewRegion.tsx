import { memo, type ReactElement, useState } from 'react';
import { useSettings } from '../../../lib/settings/settings';
import type { SourceGuard } from '../../workspace/folders/source-guard';
import { Lightbox } from '../../workspace/grid/preview/Lightbox';
import { PreviewPane } from '../../workspace/grid/preview/PreviewPane';
import { showNeighbourPicture, useFileInFocus } from '../../workspace/state/selection';

const DEFAULT_PREVIEW_SIZE = 2048;

interface PreviewRegionProps {
  /** Why a file cannot be previewed now; nothing when it can. */
  previewState: SourceGuard['previewState'];
}

/** The active file, large; a picture can fill the window. */
export const PreviewRegion = memo(function PreviewRegion(props: PreviewRegionProps): ReactElement | null {
  const { previewState } = props;
  const file = useFileInFocus();
  const { settings } = useSettings();
  const [isOpen, setOpen] = useState(false);
  // A picture that went away takes its large view along, or the next one would open in it.
  if (!file && isOpen) setOpen(false);
  if (!file) return null;

  const isPicture = file.mediaType !== 'video';
  return (
    <div className="flex h-full min-h-0 flex-col bg-background">
      <div className="min-h-0 flex-1">
        <PreviewPane
          file={file}
          maxHeight={Number(settings.previewSize) || DEFAULT_PREVIEW_SIZE}
          sourceUnavailable={previewState(file.path)}
          onImageClick={isPicture ? () => setOpen(true) : undefined}
        />
      </div>
      {isPicture && (
        <Lightbox
          open={isOpen}
          onOpenChange={setOpen}
          file={file}
          onPrev={() => showNeighbourPicture(-1)}
          onNext={() => showNeighbourPicture(1)}
        />
      )}
    </div>
  );
});

/** Below the grip that sizes the preview. */
export function ActiveFileName(): ReactElement {
  const name = useFileInFocus()?.name;
  return (
    // Without a file it keeps its height, or the tabs below would jump away from under the pointer.
    <div className="flex-none truncate border-b px-3 py-1 text-sm select-text" title={name}>
      {name ?? '\u00a0'}
    </div>
  );
}
