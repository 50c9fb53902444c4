import { t } from 'i18next';
import type { ReactElement, ReactNode } from 'react';
import { Spinner } from '../../../ui/spinner';
import type { Thumbnail } from './use-thumbnail';

interface ThumbnailImageProps {
  thumbnail: Thumbnail;
  name: string;
  /** What stands there when no picture can be had. */
  fallback: ReactNode;
}

/** Fills the box around it, which has a size of its own: nothing moves when the picture arrives. */
export function ThumbnailImage({ thumbnail, name, fallback }: ThumbnailImageProps): ReactElement {
  const { frame, isSlow, failed, isAiProcessing } = thumbnail;
  return (
    <>
      <div ref={frame} role="img" aria-label={name} className="thumb" />
      {failed && <div className="thumb-cover bg-muted">{fallback}</div>}
      {isSlow && !failed && (
        <div className="thumb-cover flex-col gap-1">
          <Spinner size={16} />
          {isAiProcessing && (
            <span className="text-xs text-muted-foreground">{t('workspace:grid.processingAi')}</span>
          )}
        </div>
      )}
    </>
  );
}
