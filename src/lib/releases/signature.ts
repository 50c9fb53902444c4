/* A drawn signature is kept as geometry alone: a path in a box of fixed size. */

export interface Point {
  x: number;
  y: number;
}

export type Stroke = readonly Point[];

const SIGNATURE_BOX = { width: 230, height: 40, pad: 3 };
export const SIGNATURE_VIEW_BOX = `0 0 ${SIGNATURE_BOX.width} ${SIGNATURE_BOX.height}`;
export const SIGNATURE_INK = '#10233f';
export const SIGNATURE_STROKE_WIDTH = 2.2;

/** A tap is no stroke. */
export const drawnStrokes = (strokes: readonly Stroke[]) => strokes.filter((stroke) => stroke.length >= 2);

/** The strokes, as large as the box takes them and in its middle. Empty when nothing was drawn. */
export function strokesToPath(strokes: readonly Stroke[], box = SIGNATURE_BOX): string {
  const points = drawnStrokes(strokes).flat();
  if (points.length === 0) return '';
  const [xs, ys] = [points.map(({ x }) => x), points.map(({ y }) => y)];
  const [left, top] = [Math.min(...xs), Math.min(...ys)];
  const width = Math.max(1, Math.max(...xs) - left);
  const height = Math.max(1, Math.max(...ys) - top);
  const scale = Math.min((box.width - 2 * box.pad) / width, (box.height - 2 * box.pad) / height);
  const offsetX = (box.width - width * scale) / 2 - left * scale;
  const offsetY = (box.height - height * scale) / 2 - top * scale;
  return smoothPath(strokes, ({ x, y }) => ({ x: x * scale + offsetX, y: y * scale + offsetY }));
}

/** Curves from midpoint to midpoint. The pad draws with it too, so what is stored has the shape that was seen. */
export function smoothPath(strokes: readonly Stroke[], place = (point: Point) => point): string {
  const write = (point: Point) => {
    const { x, y } = place(point);
    return `${x.toFixed(1)} ${y.toFixed(1)}`;
  };
  const commands = drawnStrokes(strokes).flatMap((stroke) =>
    stroke.map((point, at) => {
      const next = stroke[at + 1];
      if (at === 0) return `M${write(point)}`;
      if (!next) return `L${write(point)}`;
      return `Q${write(point)} ${write({ x: (point.x + next.x) / 2, y: (point.y + next.y) / 2 })}`;
    }),
  );
  return commands.join('');
}
