import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';

/** The inner width of a box, 0 until it is on the page. `report` hears of it in time for the same render. */
export function useContentWidth(
  box: RefObject<HTMLElement | null>,
  report?: (width: number) => void,
): number {
  const [width, setWidth] = useState(0);
  useLayoutEffect(() => {
    const element = box.current;
    if (!element) return;
    const measure = () => {
      setWidth(element.clientWidth);
      // Out of sight it has none.
      if (element.clientWidth > 0) report?.(element.clientWidth);
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [box, report]);
  return width;
}

const HIGHLIGHT_MS = 2500;

/**
 * Whoever selects a file by name sends the window event "scroll-to-file" with its path. `scrollTo` says whether
 * the file is in the list. Gives the path of the file to point out.
 */
export function useScrollToFile(scrollTo: (path: string) => boolean): string | null {
  const [highlighted, setHighlighted] = useState<string | null>(null);
  const onRequest = useEffectEvent((path: string) => {
    if (scrollTo(path)) setHighlighted(path);
  });
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const listen = (event: Event) => {
      onRequest((event as CustomEvent<string>).detail);
      clearTimeout(timer);
      timer = setTimeout(() => setHighlighted(null), HIGHLIGHT_MS);
    };
    window.addEventListener('scroll-to-file', listen);
    return () => {
      window.removeEventListener('scroll-to-file', listen);
      clearTimeout(timer);
    };
  }, []);
  return highlighted;
}

/** Tells which files have tiles now, whenever that has changed. */
export function useVisiblePaths(
  onChange: ((paths: string[]) => void) | undefined,
  visiblePaths: () => string[],
): void {
  const last = useRef('');
  useEffect(() => {
    if (!onChange) return;
    const paths = [...new Set(visiblePaths())];
    const signature = paths.join('\n');
    if (signature === last.current) return;
    last.current = signature;
    onChange(paths);
  });
}
