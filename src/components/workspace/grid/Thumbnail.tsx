import { type ReactElement, type ReactNode, useLayoutEffect, useRef } from 'react';
import { cn } from '../../ui/cn';
import { Spinner } from '../../ui/spinner';
import { loadPicture } from './picture-loader';
import type { Thumbnail } from './use-thumbnail';

export interface ThumbnailImageProps {
  thumbnail: Thumbnail;
  name: string;
  fit?: 'contain' | 'cover';
  /** What stands there when no picture can be had. */
  fallback: ReactNode;
}

/** Fills the box around it, which has a size of its own: nothing moves when the picture arrives. */
export function ThumbnailImage({
  thumbnail,
  name,
  fit = 'contain',
  fallback,
}: ThumbnailImageProps): ReactElement {
  const { src, previousSrc, loaded, failed, onLoad, onError } = thumbnail;
  const image = useRef<HTMLImageElement>(null);
  useLayoutEffect(() => {
    if (image.current && !failed) return loadPicture(image.current, src);
  }, [src, failed]);

  if (failed) return <div className="thumb thumb-fallback">{fallback}</div>;
  const fitClass = fit === 'cover' ? 'object-cover' : 'object-contain';
  return (
    <>
      {previousSrc && <img className={cn('thumb', fitClass)} src={previousSrc} alt="" draggable={false} />}
      <img
        ref={image}
        className={cn('thumb', fitClass, !loaded && 'opacity-0')}
        alt=""
        aria-label={name}
        decoding="async"
        draggable={false}
        onLoad={onLoad}
        onError={onError}
      />
      {!loaded && (
        <div className={cn('thumb thumb-waiting', previousSrc && 'thumb-waiting-over')}>
          <Spinner size={16} />
        </div>
      )}
    </>
  );
}
