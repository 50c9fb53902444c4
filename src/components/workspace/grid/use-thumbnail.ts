import { useEffect, useState } from 'react';
import type { GridFile } from './grid-file';
import { isPictureKept, keepPicture } from './picture-loader';

export const THUMBNAIL_MAX_RETRIES = 5;
export const THUMBNAIL_RETRY_MS = 3000;

export type ThumbnailFile = Pick<GridFile, 'path' | 'name' | 'modifiedTime' | 'sourceUnavailable'>;

/** The server makes 256 px when no size is asked for. The time makes the address of a rewritten file new. */
export function thumbnailAddress({ path, modifiedTime }: Omit<ThumbnailFile, 'name'>, size?: number): string {
  const sizePart = size ? `&size=${size}` : '';
  return `/api/thumbnails?path=${encodeURIComponent(path)}${sizePart}&t=${modifiedTime}`;
}

export interface Thumbnail {
  src: string;
  /** The picture that showed before a rewritten file's new one; it stays until that has loaded. */
  previousSrc?: string;
  loaded: boolean;
  /** No try is left. */
  failed: boolean;
  onLoad: () => void;
  onError: () => void;
}

interface Attempt {
  address: string;
  retries: number;
  outcome: 'open' | 'loaded' | 'retrying' | 'failed';
}

/** Follows one file's thumbnail. A picture that cannot be made now (the file is being written) is tried again. */
export function useThumbnail(file: ThumbnailFile, size?: number): Thumbnail {
  const address = thumbnailAddress(file, size);
  const [latest, setAttempt] = useState<Attempt>(() => firstAttempt(address));
  const [shownSrc, setShownSrc] = useState(latest.outcome === 'loaded' ? address : undefined);
  const attempt = latest.address === address ? latest : firstAttempt(address);
  const { retries, outcome } = attempt;
  const src = retries ? `${address}&r=${retries}` : address;

  useEffect(() => {
    if (outcome !== 'retrying') return;
    const retry = () => setAttempt({ address, retries: retries + 1, outcome: 'open' });
    const timer = setTimeout(retry, THUMBNAIL_RETRY_MS);
    return () => clearTimeout(timer);
  }, [address, retries, outcome]);

  // A drive that came back gets a try of its own, however many were spent on it.
  const isAway = file.sourceUnavailable !== undefined;
  const [wasAway, setWasAway] = useState(isAway);
  if (wasAway !== isAway) {
    setWasAway(isAway);
    if (!isAway && outcome === 'failed') setAttempt({ address, retries: retries + 1, outcome: 'open' });
  }

  return {
    src,
    previousSrc: outcome === 'open' || outcome === 'retrying' ? shownSrc : undefined,
    loaded: outcome === 'loaded',
    failed: outcome === 'failed',
    onLoad() {
      if (outcome === 'loaded') return;
      setAttempt({ address, retries, outcome: 'loaded' });
      setShownSrc(src);
      // While the drive is away the server sends an older copy, which must not outlast that.
      if (!isAway) keepPicture(src);
    },
    onError() {
      const isLast = isAway || retries >= THUMBNAIL_MAX_RETRIES;
      setAttempt({ address, retries, outcome: isLast ? 'failed' : 'retrying' });
    },
  };
}

function firstAttempt(address: string): Attempt {
  return { address, retries: 0, outcome: isPictureKept(address) ? 'loaded' : 'open' };
}
