import { type PointerEvent, type ReactElement, useRef, useState } from 'react';
import {
  clampPortraitOffset,
  drawPortrait,
  type Framing,
  PORTRAIT_FRAME_HEIGHT,
  PORTRAIT_FRAME_WIDTH,
  PORTRAIT_MAX_ZOOM,
  shownScale,
} from '../../../lib/releases/portrait';
import { Button } from '../../ui/button';
import { Slider } from '../../ui/choices';
import { Dialog, DialogBody, DialogFooter } from '../../ui/dialog';

interface PortraitFramingDialogProps {
  source: string;
  onCancel: () => void;
  onSave: (dataUri: string) => void;
}

export function PortraitFramingDialog({
  source,
  onCancel,
  onSave,
}: PortraitFramingDialogProps): ReactElement {
  const [framing, setFraming] = useState<Framing>({ width: 0, height: 0, zoom: 1, x: 0, y: 0 });
  const [cannotShow, setCannotShow] = useState(false);
  const image = useRef<HTMLImageElement>(null);
  /** From the picture's offset to the pointer that holds it. */
  const grip = useRef<{ x: number; y: number }>(undefined);
  const change = (changes: Partial<Framing>) =>
    setFraming((before) => clampPortraitOffset({ ...before, ...changes }));

  const press = ({ currentTarget, pointerId, clientX, clientY }: PointerEvent) => {
    currentTarget.setPointerCapture(pointerId);
    grip.current = { x: clientX - framing.x, y: clientY - framing.y };
  };
  const move = ({ clientX, clientY }: PointerEvent) => {
    if (grip.current) change({ x: clientX - grip.current.x, y: clientY - grip.current.y });
  };
  const letGo = () => {
    grip.current = undefined;
  };
  const scale = shownScale(framing);

  return (
    <Dialog
      open
      width={380}
      title="Frame the portrait"
      description="Drag to move, and zoom to fill. This is the shape the release prints."
      onClose={onCancel}
    >
      <DialogBody className="flex flex-col items-center gap-3">
        <div
          role="img"
          aria-label="Portrait framing area"
          className="relative flex-none cursor-grab touch-none overflow-hidden rounded-md bg-secondary active:cursor-grabbing"
          style={{ width: PORTRAIT_FRAME_WIDTH, height: PORTRAIT_FRAME_HEIGHT }}
          onPointerDown={press}
          onPointerMove={move}
          onPointerUp={letGo}
          onPointerCancel={letGo}
        >
          <img
            ref={image}
            alt=""
            src={source}
            draggable={false}
            className="absolute top-1/2 left-1/2 max-w-none"
            style={{
              width: framing.width * scale,
              height: framing.height * scale,
              translate: `calc(${framing.x}px - 50%) calc(${framing.y}px - 50%)`,
            }}
            onLoad={({ currentTarget }) =>
              change({ width: currentTarget.naturalWidth, height: currentTarget.naturalHeight })
            }
            onError={() => setCannotShow(true)}
          />
        </div>
        {cannotShow && (
          <p role="alert" className="text-sm text-destructive">
            This file cannot be shown here. Choose a JPEG or PNG: photos from an iPhone are often HEIC files.
          </p>
        )}
        <div className="flex items-center gap-2 text-sm" style={{ width: PORTRAIT_FRAME_WIDTH }}>
          Zoom
          <Slider
            label="Zoom"
            className="flex-1"
            min={1}
            max={PORTRAIT_MAX_ZOOM}
            step={0.01}
            value={framing.zoom}
            onValueChange={(zoom) => change({ zoom })}
          />
          <span className="tabular-nums">{framing.zoom.toFixed(1)}x</span>
        </div>
      </DialogBody>
      <DialogFooter>
        <Button onClick={onCancel}>Cancel</Button>
        <Button
          variant="primary"
          disabled={framing.width === 0}
          onClick={() => image.current && onSave(drawPortrait(image.current, framing))}
        >
          Use this
        </Button>
      </DialogFooter>
    </Dialog>
  );
}
