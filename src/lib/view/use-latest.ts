import { type RefObject, useLayoutEffect, useRef } from 'react';

/**
 * The value of the last render, for listeners and timers that are set up once. It is in place before the
 * component's later effects run. Not to be read while rendering.
 */
export function useLatest<Value>(value: Value): RefObject<Value> {
  const latest = useRef(value);
  useLayoutEffect(() => {
    latest.current = value;
  });
  return latest;
}
