import { Minus, Plus } from 'lucide-react';
import { type ReactElement, useRef, useState } from 'react';
import { wrapForPreview } from '../../../lib/releases/document/release-template';
import { counted } from '../../../lib/releases/model-rules';
import { Button, IconButton } from '../../ui/button';
import { Dialog, DialogBody, DialogFooter } from '../../ui/dialog';
import { ScrollArea } from '../../ui/display';
import { DialogNotice } from './DialogNotice';

const PREVIEW_PAGE_WIDTH = 820;
const PREVIEW_PAGE_HEIGHT = 1180;
const PREVIEW_ZOOM_STEPS = [0.75, 1, 1.25, 1.5, 2];

const stepPreviewZoom = (zoom: number, direction: 1 | -1) =>
  PREVIEW_ZOOM_STEPS[PREVIEW_ZOOM_STEPS.indexOf(zoom) + direction] ?? zoom;

interface ReleasePreviewDialogProps {
  /** Open while there is one. */
  docs: readonly string[];
  busy?: boolean;
  onBack: () => void;
  /** Without it the documents are only read. */
  onSave?: () => void;
}

export function ReleasePreviewDialog({
  docs,
  busy,
  onBack,
  onSave,
}: ReleasePreviewDialogProps): ReactElement | null {
  const [zoom, setZoom] = useState(1);
  const [page, setPage] = useState(0);
  const back = useRef<HTMLButtonElement>(null);
  if (page > 0 && page >= docs.length) setPage(0);
  const html = docs[page];
  if (!html) return null;

  const zoomButton = (direction: 1 | -1) => ({
    disabled: stepPreviewZoom(zoom, direction) === zoom,
    onClick: () => setZoom(stepPreviewZoom(zoom, direction)),
  });
  return (
    <Dialog
      open
      width={PREVIEW_PAGE_WIDTH + 48}
      title="Preview"
      description="Exactly what will be written. Nothing has been saved yet."
      initialFocus={back}
      onClose={onBack}
    >
      <DialogBody className="flex flex-col gap-2">
        <div className="flex items-center gap-1">
          {docs.length > 1 && (
            <>
              <Button size="sm" disabled={page === 0} onClick={() => setPage(page - 1)}>
                Previous
              </Button>
              <span className="px-1 text-sm">{`Document ${page + 1} of ${docs.length}`}</span>
              <Button size="sm" disabled={page === docs.length - 1} onClick={() => setPage(page + 1)}>
                Next
              </Button>
            </>
          )}
          <IconButton size="sm" label="Zoom out" className="ms-auto" {...zoomButton(-1)}>
            <Minus />
          </IconButton>
          <Button size="sm" variant="ghost" title="Reset zoom" className="w-12" onClick={() => setZoom(1)}>
            {Math.round(zoom * 100)}%
          </Button>
          <IconButton size="sm" label="Zoom in" {...zoomButton(1)}>
            <Plus />
          </IconButton>
        </div>
        <ScrollArea
          tabIndex={0}
          className="h-[60vh] flex-none rounded-md border bg-white [scrollbar-color:gray_white]"
        >
          <div
            className="mx-auto overflow-hidden"
            style={{ width: PREVIEW_PAGE_WIDTH * zoom, height: PREVIEW_PAGE_HEIGHT * zoom }}
          >
            <iframe
              title="Release preview"
              sandbox=""
              srcDoc={wrapForPreview(html)}
              width={PREVIEW_PAGE_WIDTH}
              height={PREVIEW_PAGE_HEIGHT}
              className="max-w-none origin-top-left"
              style={{ scale: zoom }}
            />
          </div>
        </ScrollArea>
      </DialogBody>
      <DialogNotice />
      <DialogFooter>
        <Button ref={back} onClick={onBack}>
          Back
        </Button>
        {onSave && (
          <Button variant="primary" busy={busy} onClick={onSave}>
            {busy ? 'Saving…' : `Save ${counted(docs.length, 'file')}`}
          </Button>
        )}
      </DialogFooter>
    </Dialog>
  );
}
