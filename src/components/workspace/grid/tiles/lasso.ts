import { type PointerEvent as ReactPointerEvent, type RefObject, useEffect, useRef, useState } from 'react';
import { useLatest } from '../../../../lib/view/use-latest';
import type { Rectangle } from '../../lists/grid-rows';
import { followDrag, swallowClickOfDrag } from '../pointer-drag';

const THRESHOLD = 5;
const SCROLL_ZONE = 40;
const SCROLL_STEP = 12;

interface Marquee {
  /** Null while none is drawn. */
  area: Rectangle | null;
  onPointerDown: (event: ReactPointerEvent) => void;
}

/** Draws a rectangle over the empty parts of a scrolling box. The area is measured in the box's content. */
export function useMarqueeSelection(
  box: RefObject<HTMLElement | null>,
  onSelect: (area: Rectangle, additive: boolean) => void,
): Marquee {
  const [area, setArea] = useState<Rectangle | null>(null);
  const stop = useRef<() => void>(undefined);
  useEffect(() => () => stop.current?.(), []);
  // The list may change while the user draws.
  const latestOnSelect = useLatest(onSelect);

  const onPointerDown = (press: ReactPointerEvent) => {
    const element = box.current;
    if (!element || press.button !== 0 || !isOnEmptySpace(press, element)) return;
    const { clientX, clientY } = press;
    const additive = press.ctrlKey || press.metaKey;
    const start = pointIn(element, press);
    let drawn: Rectangle | null = null;

    const follow = (move: PointerEvent) => {
      const distance = Math.max(Math.abs(move.clientX - clientX), Math.abs(move.clientY - clientY));
      if (!drawn && distance < THRESHOLD) return;
      move.preventDefault();
      scrollAtEdge(element, move.clientY);
      drawn = rectangleBetween(start, pointIn(element, move));
      setArea(drawn);
    };
    stop.current?.();
    stop.current = followDrag(follow, ({ type }) => {
      setArea(null);
      // The browser cancels what it takes for a scroll, as it does with a finger.
      if (!drawn || type === 'pointercancel') return;
      swallowClickOfDrag();
      latestOnSelect.current(drawn, additive);
    });
  };

  return { area, onPointerDown };
}

interface Point {
  x: number;
  y: number;
}

function isOnEmptySpace({ target, nativeEvent }: ReactPointerEvent, box: HTMLElement): boolean {
  if (target !== box) return target instanceof Element && !target.closest('[draggable="true"]');
  // A press on a scroll bar reaches the box as well.
  return nativeEvent.offsetX < box.clientWidth && nativeEvent.offsetY < box.clientHeight;
}

function pointIn(box: HTMLElement, { clientX, clientY }: { clientX: number; clientY: number }): Point {
  const { left, top } = box.getBoundingClientRect();
  return { x: clientX - left + box.scrollLeft, y: clientY - top + box.scrollTop };
}

function rectangleBetween(a: Point, b: Point): Rectangle {
  const y = Math.max(0, Math.min(a.y, b.y));
  return {
    x: Math.min(a.x, b.x),
    y,
    width: Math.abs(a.x - b.x),
    height: Math.max(a.y, b.y) - y,
  };
}

function scrollAtEdge(box: HTMLElement, clientY: number): void {
  const { top, bottom } = box.getBoundingClientRect();
  if (clientY < top + SCROLL_ZONE) box.scrollTop -= SCROLL_STEP;
  else if (clientY > bottom - SCROLL_ZONE) box.scrollTop += SCROLL_STEP;
}
