import { type ReactElement, type ReactNode, useEffect, useRef, useState } from 'react';
import { useLatest } from '../../lib/view/use-latest';

interface InViewProps {
  /** In px. Once the content has been seen, only its changes count. */
  estimatedHeight: number;
  children: () => ReactNode;
}

/**
 * Draws its content only while it is in view, or nearly. For long lists that share their scroller with other things;
 * one that has a scroller for itself takes a virtualizer.
 */
export function InView({ estimatedHeight, children }: InViewProps): ReactElement {
  const box = useRef<HTMLDivElement>(null);
  const [isNear, setNear] = useState(false);
  const [misjudged, setMisjudged] = useState(0);
  const estimate = useLatest(estimatedHeight);
  useEffect(() => {
    const element = box.current!;
    watched.set(element, ({ isIntersecting, boundingClientRect }) => {
      // A hidden tab has no height, which is not that of the content.
      if (!isIntersecting && boundingClientRect.height > 0) {
        setMisjudged(boundingClientRect.height - estimate.current);
      }
      setNear(isIntersecting);
    });
    viewObserver().observe(element);
    return () => {
      viewObserver().unobserve(element);
      watched.delete(element);
    };
  }, []);
  return (
    <div ref={box} style={isNear ? undefined : { height: estimatedHeight + misjudged }}>
      {isNear && children()}
    </div>
  );
}

const watched = new Map<Element, (entry: IntersectionObserverEntry) => void>();
let observer: IntersectionObserver | undefined;

/** One for all: hundreds of observers would each look at every scroll. */
function viewObserver(): IntersectionObserver {
  observer ??= new IntersectionObserver(
    (entries) => {
      for (const entry of entries) watched.get(entry.target)?.(entry);
    },
    { scrollMargin: '400px' },
  );
  return observer;
}
