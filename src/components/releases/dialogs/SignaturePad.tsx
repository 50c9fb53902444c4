import { type PointerEvent, type ReactElement, useEffect, useEffectEvent, useRef, useState } from 'react';
import { isSignaturePath } from '../../../../common/releases/signature-path';
import { counted } from '../../../lib/releases/model-rules';
import {
  drawnStrokes,
  type Point,
  SIGNATURE_INK,
  SIGNATURE_STROKE_WIDTH,
  SIGNATURE_VIEW_BOX,
  type Stroke,
  smoothPath,
  strokesToPath,
} from '../../../lib/releases/signature';
import { Button } from '../../ui/button';

interface SignaturePadProps {
  label: string;
  /** Shown faintly until something is drawn. */
  value?: string;
  /** With the whole signature after each stroke; empty after Clear. */
  onChange: (path: string) => void;
}

export function SignaturePad({ label, value = '', onChange }: SignaturePadProps): ReactElement {
  const { binding, strokes, seconds, clear } = useSignatureCapture(onChange);
  const showsStored = strokes.length === 0 && value !== '' && isSignaturePath(value);
  return (
    <div className="flex flex-col gap-1">
      {/* Paper in every theme: the ink is that of the document. */}
      <div className="relative overflow-hidden rounded-md border bg-white">
        <canvas
          aria-label={label}
          className="block h-[150px] w-full cursor-crosshair touch-none"
          {...binding}
        />
        {showsStored && (
          <svg
            aria-hidden="true"
            viewBox={SIGNATURE_VIEW_BOX}
            className="pointer-events-none absolute inset-0 m-auto h-3/5 w-4/5 opacity-50"
          >
            <path d={value} fill="none" stroke={SIGNATURE_INK} strokeLinecap="round" />
          </svg>
        )}
      </div>
      <div className="flex items-center justify-between gap-2 text-xs text-muted-foreground">
        <span>
          {strokes.length > 0
            ? `Captured ${counted(strokes.length, 'stroke')}, ${strokes.flat().length} points, over ${seconds}s.`
            : !showsStored && 'Nothing drawn yet — the document would show a blank signature line.'}
        </span>
        <Button size="sm" onClick={clear}>
          Clear
        </Button>
      </div>
    </div>
  );
}

const NOTHING_DRAWN = { strokes: [] as readonly Stroke[], startedAt: 0, seconds: 0 };

function useSignatureCapture(onChange: (path: string) => void) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const [{ strokes, startedAt, seconds }, setDrawn] = useState(NOTHING_DRAWN);
  const current = useRef<{ pointerId: number; points: Point[]; pressedAt: number }>(undefined);

  const redrawSettled = useEffectEvent(() => draw(canvas.current, strokes));
  useEffect(() => {
    window.addEventListener('resize', redrawSettled);
    return () => window.removeEventListener('resize', redrawSettled);
  }, []);

  const pointOf = ({ currentTarget, clientX, clientY }: PointerEvent): Point => {
    const { left, top } = currentTarget.getBoundingClientRect();
    return { x: clientX - left, y: clientY - top };
  };
  const press = (event: PointerEvent) => {
    // A hand that rests on the screen is a second pointer.
    if (current.current || event.button !== 0) return;
    event.currentTarget.setPointerCapture?.(event.pointerId);
    current.current = { pointerId: event.pointerId, points: [pointOf(event)], pressedAt: Date.now() };
  };
  const move = (event: PointerEvent) => {
    if (current.current?.pointerId !== event.pointerId) return;
    current.current.points.push(pointOf(event));
    draw(canvas.current, [...strokes, current.current.points]);
  };
  const settle = ({ pointerId }: PointerEvent) => {
    if (current.current?.pointerId !== pointerId) return;
    const kept = drawnStrokes([...strokes, current.current.points]);
    const since = startedAt || current.current.pressedAt;
    current.current = undefined;
    if (kept.length === strokes.length) return;
    setDrawn({ strokes: kept, startedAt: since, seconds: Math.round((Date.now() - since) / 100) / 10 });
    onChange(strokesToPath(kept));
  };

  return {
    binding: {
      ref: canvas,
      onPointerDown: press,
      onPointerMove: move,
      onPointerUp: settle,
      onPointerLeave: settle,
      onPointerCancel: settle,
    },
    strokes,
    seconds,
    clear() {
      current.current = undefined;
      setDrawn(NOTHING_DRAWN);
      draw(canvas.current, []);
      onChange('');
    },
  };
}

function draw(canvas: HTMLCanvasElement | null, strokes: readonly Stroke[]): void {
  const context = canvas?.getContext('2d');
  if (!canvas || !context) return;
  const ratio = window.devicePixelRatio || 1;
  // Setting the size also empties it.
  canvas.width = Math.round(canvas.clientWidth * ratio);
  canvas.height = Math.round(canvas.clientHeight * ratio);
  context.scale(ratio, ratio);
  context.strokeStyle = SIGNATURE_INK;
  context.lineWidth = SIGNATURE_STROKE_WIDTH;
  context.lineCap = 'round';
  context.lineJoin = 'round';
  context.stroke(new Path2D(smoothPath(strokes)));
}
