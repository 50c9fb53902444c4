import { type PointerEvent as ReactPointerEvent, type RefObject, useEffect, useRef, useState } from 'react';
import type { Rectangle } from './grid-rows';

const THRESHOLD = 5;
const SCROLL_ZONE = 40;
const SCROLL_STEP = 12;

export interface Marquee {
  /** Null while none is drawn. */
  area: Rectangle | null;
  onPointerDown: (event: ReactPointerEvent) => void;
  /** Whether the click being handled is only the end of a drag. */
  hasJustDragged: () => boolean;
}

/** Draws a rectangle over the empty parts of a scrolling box. The area is measured in the box's content. */
export function useMarqueeSelection(
  box: RefObject<HTMLElement | null>,
  onSelect: (area: Rectangle, additive: boolean) => void,
): Marquee {
  const [area, setArea] = useState<Rectangle | null>(null);
  const justDragged = useRef(false);
  const stop = useRef<() => void>(undefined);
  useEffect(() => () => stop.current?.(), []);
  // The list may change while the user draws.
  const latestOnSelect = useRef(onSelect);
  useEffect(() => {
    latestOnSelect.current = onSelect;
  });

  const onPointerDown = (press: ReactPointerEvent) => {
    const element = box.current;
    if (!element || press.button !== 0 || !isOnEmptySpace(press, element)) return;
    const additive = press.ctrlKey || press.metaKey;
    const start = pointIn(element, press);
    const startOnScreen = { x: press.clientX, y: press.clientY };
    let drawn: Rectangle | null = null;

    const follow = (move: PointerEvent) => {
      // The button can go up where nobody tells us: outside the window, or under a system menu.
      if (move.buttons === 0) return finish();
      const distance = Math.max(
        Math.abs(move.clientX - startOnScreen.x),
        Math.abs(move.clientY - startOnScreen.y),
      );
      if (!drawn && distance < THRESHOLD) return;
      move.preventDefault();
      justDragged.current = true;
      scrollAtEdge(element, move.clientY);
      drawn = rectangleBetween(start, pointIn(element, move));
      setArea(drawn);
    };
    const finish = () => {
      stop.current?.();
      if (!drawn) return;
      latestOnSelect.current(drawn, additive);
      // The click that belongs to this release comes before the next turn.
      setTimeout(() => {
        justDragged.current = false;
      });
    };

    stop.current?.();
    const listeners = new AbortController();
    stop.current = () => {
      listeners.abort();
      setArea(null);
    };
    window.addEventListener('pointermove', follow, listeners);
    window.addEventListener('pointerup', finish, listeners);
    window.addEventListener('pointercancel', finish, listeners);
  };

  return { area, onPointerDown, hasJustDragged: () => justDragged.current };
}

interface Point {
  x: number;
  y: number;
}

function isOnEmptySpace({ target, nativeEvent }: ReactPointerEvent, box: HTMLElement): boolean {
  if (target instanceof Element && target.closest('[draggable="true"]')) return false;
  // A press on a scroll bar reaches the box as well.
  const onScrollBar =
    target === box && (nativeEvent.offsetX >= box.clientWidth || nativeEvent.offsetY >= box.clientHeight);
  return !onScrollBar;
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
