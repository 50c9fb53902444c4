import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { isFileInAiWork } from '../../../../lib/agencies/work-scope';
import { onServerEventsResumed } from '../../../../lib/client/event-bus';
import { signIn } from '../../../../lib/client/sign-in';
import { type FileVersion, thumbnailAddress, useRenewedThumbnails } from '../../../../lib/files/media';
import type { GridFile } from '../../lists/grid-file';
import { keepPicture, requestPicture } from './picture-loader';

const THUMBNAIL_MAX_RETRIES = 5;
const THUMBNAIL_RETRY_MS = 3000;

/** Most pictures are there before anybody could read a spinner. */
const SPINNER_DELAY_MS = 600;

export type ThumbnailFile = FileVersion & Partial<Pick<GridFile, 'sourceUnavailable' | 'processingState'>>;

const DEFAULT_SIZE = 256;
const LARGER_SIZES = [512, 1024, 2048];

/**
 * What to ask for so that a picture drawn this large (in px of the screen) looks sharp. Nothing means the
 * default, which the server has at hand for whole folders, so it serves half as much again.
 */
export function thumbnailSizeFor(drawnSize: number): number | undefined {
  if (drawnSize <= DEFAULT_SIZE * 1.5) return undefined;
  return LARGER_SIZES.find((size) => drawnSize <= size * 1.5) ?? LARGER_SIZES.at(-1);
}

export interface Thumbnail {
  /** The element that the picture is put into. */
  frame: RefObject<HTMLDivElement | null>;
  /** The picture takes so long that somebody may wonder. */
  isSlow: boolean;
  /** No try is left. */
  failed: boolean;
  /** The file may be unreadable only because it is being rewritten. */
  isAiProcessing: boolean;
}

interface Attempt {
  address: string;
  retries: number;
  outcome: 'open' | 'retrying' | 'failed';
}

/** Follows one file's thumbnail. One that cannot be made now, because the file is being written, is tried again. */
export function useThumbnail(file: ThumbnailFile, size?: number): Thumbnail {
  const frame = useRef<HTMLDivElement>(null);
  useRenewedThumbnails();
  const address = thumbnailAddress(file, size);
  const [latest, setAttempt] = useState<Attempt>({ address, retries: 0, outcome: 'open' });
  const [isSlow, setSlow] = useState(false);
  const { retries, outcome }: Attempt =
    latest.address === address ? latest : { address, retries: 0, outcome: 'open' };
  const isAway = file.sourceUnavailable !== undefined;

  const onSettled = useEffectEvent((loaded: boolean) => {
    setSlow(!loaded);
    if (loaded) return;
    const isLast = isAway || retries >= THUMBNAIL_MAX_RETRIES;
    setAttempt({ address, retries, outcome: isLast ? 'failed' : 'retrying' });
  });
  useLayoutEffect(() => {
    if (!frame.current || outcome !== 'open') return;
    const slowTimer = setTimeout(() => setSlow(true), SPINNER_DELAY_MS);
    const cancel = requestPicture({
      frame: frame.current,
      address,
      src: retries ? `${address}&r=${retries}` : address,
      onSettled(loaded) {
        clearTimeout(slowTimer);
        onSettled(loaded);
      },
    });
    return () => {
      clearTimeout(slowTimer);
      cancel();
    };
  }, [address, retries, outcome]);

  useEffect(() => {
    if (outcome !== 'retrying') return;
    const timer = setInterval(() => {
      // Until then each try would be refused, and the last one soon be gone.
      if (!signIn.get().isAsked) setAttempt({ address, retries: retries + 1, outcome: 'open' });
    }, THUMBNAIL_RETRY_MS);
    return () => clearInterval(timer);
  }, [address, retries, outcome]);

  useEffect(() => {
    if (outcome !== 'failed') return;
    // Perhaps it was only the server that did not answer.
    return onServerEventsResumed(() => setAttempt({ address, retries: retries + 1, outcome: 'open' }));
  }, [address, retries, outcome]);

  // What the server sent while the drive was away may be an older picture, or none at all.
  const [wasAway, setWasAway] = useState(isAway);
  if (wasAway !== isAway) {
    setWasAway(isAway);
    if (!isAway) setAttempt({ address, retries: retries + 1, outcome: 'open' });
  }
  const onUnmount = useEffectEvent((element: HTMLElement) => {
    if (!isAway) keepPicture(element);
  });
  useLayoutEffect(() => {
    const element = frame.current;
    return () => {
      if (element) onUnmount(element);
    };
  }, []);

  const isAiProcessing = isFileInAiWork({ processingState: file.processingState ?? null });
  return { frame, isSlow, failed: outcome === 'failed' && !isAiProcessing, isAiProcessing };
}
