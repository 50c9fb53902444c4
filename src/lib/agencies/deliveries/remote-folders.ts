import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { RemoteBrowseResult } from '../../../../common/agencies/deliveries/destinations';
import type { Translate } from '../../text/i18n';
import { useLatest } from '../../view/use-latest';
import { requestJson, serverAnswered, withPassword } from './answers';
import { destinationAddress } from './destinations';

interface RemoteFolders {
  /** The last that could be read; it stays when a move fails. */
  listing: RemoteBrowseResult | null;
  /** Whether the user has asked for another folder than the one that the server began with. */
  hasMoved: boolean;
  error: string | null;
  isLoading: boolean;
  go: (path: string) => void;
}

/** A walk through the folders of a destination. Nothing is cached: other programs change them too. */
export function useRemoteFolders(id: string): RemoteFolders {
  const { t } = useTranslation();
  const latestT = useLatest(t);
  // An object, so that a folder which failed can be asked for again.
  const [asked, setAsked] = useState<{ path?: string }>({});
  const [state, setState] = useState<Omit<RemoteFolders, 'go'>>({
    listing: null,
    hasMoved: false,
    error: null,
    isLoading: true,
  });

  useEffect(() => {
    const leaving = new AbortController();
    void fetchRemoteFolders(id, asked.path, latestT.current, leaving.signal).then((outcome) => {
      if (leaving.signal.aborted) return;
      setState(({ listing, hasMoved }) =>
        outcome.ok
          ? { listing: outcome.body, hasMoved, error: null, isLoading: false }
          : {
              listing: listing && { path: listing.path, folders: listing.folders },
              hasMoved,
              error: outcome.error.message,
              isLoading: false,
            },
      );
    });
    return () => leaving.abort();
  }, [id, asked]);

  const go = (path: string) => {
    if (!state.listing || state.isLoading || path === state.listing.path) return;
    setState({ ...state, hasMoved: true, isLoading: true });
    setAsked({ path });
  };
  return { ...state, go };
}

function fetchRemoteFolders(id: string, path: string | undefined, t: Translate, signal: AbortSignal) {
  return withPassword(id, () =>
    requestJson<RemoteBrowseResult>(
      `${destinationAddress(id)}/folders${path === undefined ? '' : `?path=${encodeURIComponent(path)}`}`,
      { signal },
      ({ folders }) => Array.isArray(folders),
      serverAnswered(t),
    ),
  );
}

/** Why another folder is shown than the one that was expected. */
export function listingNote(
  t: Translate,
  { listing, hasMoved, isLoading }: RemoteFolders,
  fromLastFolder: boolean,
): string | null {
  if (!listing || isLoading) return null;
  const { path, missing, unreadable } = listing;
  const word = (key: string, values: object) => t(`operate:ftpDestinations.box.${key}`, { path, ...values });
  if (missing) return word(hasMoved ? 'vanished' : 'goneNote', { missing });
  if (!unreadable || hasMoved) return null;
  return word(fromLastFolder ? 'unreadableLast' : 'unreadableLogin', {
    start: unreadable.path,
    reply: unreadable.reply,
  });
}

const remotePathSegments = (path: string) => path.split('/').filter(Boolean);
const pathOf = (segments: string[]) => `/${segments.join('/')}`;

export const remoteParentPath = (path: string) => pathOf(remotePathSegments(path).slice(0, -1));
export const remoteChildPath = (path: string, name: string) => pathOf([...remotePathSegments(path), name]);

export function remoteBreadcrumbs(path: string): { label: string; path: string }[] {
  const segments = remotePathSegments(path);
  return ['/', ...segments].map((label, depth) => ({ label, path: pathOf(segments.slice(0, depth)) }));
}
