import { ImageOff } from 'lucide-react';
import { type ReactElement, useEffect, useRef, useState } from 'react';
import { onServerEventsResumed } from '../../../../lib/client/event-bus';
import {
  openedPictureAddress,
  thumbnailAddress,
  useRenewedThumbnails,
  videoAddress,
} from '../../../../lib/files/media';
import type { UnavailableSourceState } from '../../../../lib/files/sources';
import { SourceUnavailableLine } from '../../../common/source-unavailable';
import { cn } from '../../../ui/cn';
import type { GridFile } from '../../lists/grid-file';
import '../grid.css';

const PREVIEW_STREAM_RETRY_MS = 1000;

interface PreviewPaneProps {
  file: GridFile;
  /** The longer side of the picture to ask for, in px. */
  maxHeight?: number;
  onImageClick?: () => void;
  /** Set while the drive of the file's workspace is away. */
  sourceUnavailable?: UnavailableSourceState;
}

/** The active file, large. */
export function PreviewPane({
  file,
  maxHeight = 2048,
  onImageClick,
  sourceUnavailable,
}: PreviewPaneProps): ReactElement {
  useRenewedThumbnails();
  const picture = openedPictureAddress(file, maxHeight);
  if (file.mediaType !== 'video') {
    return (
      <PreviewPicture
        key={`${file.path}|${sourceUnavailable}`}
        file={file}
        src={picture}
        onClick={onImageClick}
      />
    );
  }
  if (!sourceUnavailable) {
    return <PreviewVideo key={videoAddress(file, 0)} file={file} poster={picture} />;
  }
  return (
    <div className="flex h-full flex-col">
      <PreviewPicture key={file.path} file={file} src={picture} />
      <SourceUnavailableLine state={sourceUnavailable} className="truncate px-2 py-1" />
    </div>
  );
}

interface PreviewPictureProps {
  file: GridFile;
  src: string;
  onClick?: () => void;
}

function PreviewPicture({ file, src, onClick }: PreviewPictureProps): ReactElement {
  // A file that was still being written has another address once it is whole.
  const [failedSrc, setFailedSrc] = useState<string>();
  // Perhaps it was only the server that did not answer.
  useEffect(() => onServerEventsResumed(() => setFailedSrc(undefined)), []);
  if (failedSrc === src) {
    return (
      <div className="preview">
        <ImageOff size={40} aria-hidden className="text-muted-foreground opacity-40" />
      </div>
    );
  }
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: only enlarges what can be seen
    // biome-ignore lint/a11y/noStaticElementInteractions: only enlarges what can be seen
    <div className={cn('preview', onClick && 'cursor-pointer')} onClick={onClick}>
      {/* The grid has this one already: it fills the place until the large one has come. */}
      <img src={thumbnailAddress(file)} alt="" draggable={false} className="preview-picture" />
      <img
        src={src}
        alt={file.name}
        decoding="async"
        draggable={false}
        className="preview-picture"
        onError={() => setFailedSrc(src)}
      />
    </div>
  );
}

function PreviewVideo({ file, poster }: { file: GridFile; poster: string }): ReactElement {
  const [retries, setRetries] = useState(0);
  const [failedTry, setFailedTry] = useState<number>();
  // A clip that plays does not begin anew.
  const hasFailed = failedTry === retries;
  useEffect(() => {
    if (!hasFailed) return;
    const retry = () => setRetries(retries + 1);
    const timer = retries === 0 ? setTimeout(retry, PREVIEW_STREAM_RETRY_MS) : undefined;
    const stopWaiting = onServerEventsResumed(retry);
    return () => {
      clearTimeout(timer);
      stopWaiting();
    };
  }, [hasFailed, retries]);

  const src = videoAddress(file, retries);
  return <Player key={retries} src={src} poster={poster} onError={() => setFailedTry(retries)} />;
}

interface PlayerProps {
  src: string;
  poster: string;
  onError: () => void;
}

function Player({ src, poster, onError }: PlayerProps): ReactElement {
  const player = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    const video = player.current;
    if (!video) return;
    video.src = src;
    return () => {
      // A player that only leaves the page goes on loading, and keeps the file open.
      video.removeAttribute('src');
      video.load();
    };
  }, [src]);
  return (
    // biome-ignore lint/a11y/useMediaCaption: the user's own footage has none
    <video ref={player} className="size-full" controls preload="metadata" poster={poster} onError={onError} />
  );
}
