import { useEffect, useState } from 'react';
import { onServerEventsResumed } from '../../lib/client/event-bus';

/** Whether a large picture can be shown at once; until then its thumbnail can. */
export function usePreloaded(src: string | null): boolean {
  const [loadedSrc, setLoadedSrc] = useState<string>();
  useEffect(() => {
    if (src === null) return;
    const image = new Image();
    image.onload = () => setLoadedSrc(src);
    image.src = src;
    // Perhaps it was only the server that did not answer.
    const stopWaiting = onServerEventsResumed(() => {
      if (image.naturalWidth === 0) image.src = src;
    });
    return () => {
      stopWaiting();
      image.onload = null;
      // Stepping on fast must not leave a queue of large pictures behind.
      if (!image.complete) image.src = '';
    };
  }, [src]);
  return src !== null && loadedSrc === src;
}
