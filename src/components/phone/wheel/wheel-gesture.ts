import { useEffect, useRef, useState } from 'react';
import { useLatest } from '../../../lib/view/use-latest';
import { distance, listenTo, type Point } from '../folder/long-press';
import {
  agencyWheelKeyAction,
  clampIndex,
  snapWheelIndex,
  WHEEL_TAP_SLOP,
  wheelOffset,
  wheelScrollStep,
} from './wheel-motion';

const WHEEL_CLICK_SUPPRESS_MS = 400;
const WHEEL_MOUSE_AFTER_TOUCH_MS = 600;

interface WheelHost {
  count: number;
  index: number;
  onSelect: (index: number, bySwipe: boolean) => void;
  /** For the selected slot. Only one is in view, and one that is still sliding out is not what a tap means. */
  onActivate: () => void;
}

export function useAgencyWheelGesture(host: WheelHost) {
  const ref = useRef<HTMLDivElement>(null);
  const latest = useLatest(host);
  const [dy, setDy] = useState<number | null>(null);
  useEffect(() => (ref.current ? attachWheel(ref.current, () => latest.current, setDy) : undefined), []);
  return { ref, dragging: dy !== null, offset: wheelOffset(host.index, dy ?? 0, host.count) };
}

/** `onDrag` hears the travel of a press, and null at its end. */
function attachWheel(
  wheel: HTMLElement,
  host: () => WheelHost,
  onDrag: (dy: number | null) => void,
): () => void {
  const attached = new AbortController();
  const on = listenTo(wheel, attached.signal);
  const onPage = listenTo(document.documentElement, attached.signal);
  let press: { from: Point; maxMove: number } | null = null;
  let suppressClickUntil = 0;
  let ignoreMouseUntil = 0;
  let scrollLockedUntil = 0;

  const moveTo = (wanted: number, bySwipe = false) => {
    const { index, count, onSelect } = host();
    const next = clampIndex(wanted, count);
    if (next !== index) onSelect(next, bySwipe);
  };
  const start = ({ clientX, clientY }: Point) => {
    press = { from: { clientX, clientY }, maxMove: 0 };
    suppressClickUntil = 0;
  };
  const move = (point: Point) => {
    if (!press) return;
    press.maxMove = Math.max(press.maxMove, distance(press.from, point));
    onDrag(point.clientY - press.from.clientY);
  };
  const cancel = () => {
    press = null;
    onDrag(null);
  };
  /** Tells whether it was a drag. */
  const end = (point: Point): boolean => {
    if (!press) return false;
    move(point);
    const { from, maxMove } = press;
    cancel();
    if (maxMove < WHEEL_TAP_SLOP) return false;
    suppressClickUntil = performance.now() + WHEEL_CLICK_SUPPRESS_MS;
    moveTo(snapWheelIndex(host().index, point.clientY - from.clientY, host().count), true);
    return true;
  };

  // A browser follows a tap up with the events of a mouse.
  for (const name of ['touchstart', 'touchend', 'touchcancel'] as const) {
    on(name, () => {
      ignoreMouseUntil = performance.now() + WHEEL_MOUSE_AFTER_TOUCH_MS;
    });
  }
  on('touchstart', ({ touches }) => (touches.length === 1 && touches[0] ? start(touches[0]) : cancel()));
  on('touchmove', (event) => {
    if (press && event.cancelable) event.preventDefault();
    if (event.touches[0]) move(event.touches[0]);
  });
  on('touchend', (event) => {
    const finger = event.changedTouches[0];
    if (finger && end(finger) && event.cancelable) event.preventDefault();
  });
  on('touchcancel', cancel);

  on('mousedown', (event) => event.button === 0 && performance.now() >= ignoreMouseUntil && start(event));
  onPage('mousemove', move);
  onPage('mouseup', end);

  on('wheel', (event) => {
    event.preventDefault();
    if (press) return;
    const { step, lockedUntil } = wheelScrollStep(event.deltaY, performance.now(), scrollLockedUntil);
    scrollLockedUntil = lockedUntil;
    moveTo(host().index + step);
  });
  on('click', () => {
    if (performance.now() > suppressClickUntil) host().onActivate();
    suppressClickUntil = 0;
  });
  on('keydown', (event) => {
    const action = agencyWheelKeyAction(event.key, host().index, host().count);
    if (action === undefined) return;
    event.preventDefault();
    if (action === 'activate') host().onActivate();
    else moveTo(action);
  });
  return () => attached.abort();
}
