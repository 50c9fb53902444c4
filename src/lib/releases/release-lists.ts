/* The releases from which a file's are chosen: what two agencies hold, and the documents of our own library. */
import { useQuery, useQueryClient } from '@tanstack/react-query';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { DocumentsAnswer, GettyReleaseEntry } from '../../../common/releases/documents';
import type {
  AdobeRelease,
  ReleaseList,
  ReleaseListFailure,
  ShutterstockRelease,
} from '../../../common/releases/portal-lists';
import { unlockPortals } from '../agencies/credentials';
import { type CallOptions, callServer } from '../client/api';

const ADOBE_RELEASES_QUERY_KEY = ['adobe-releases'];
const SHUTTERSTOCK_RELEASES_QUERY_KEY = ['shutterstock-releases'];
export const GETTY_RELEASE_DOCS_QUERY_KEY = ['getty-release-documents'];

export type ReleaseListErrorKind = ReleaseListFailure['reason'];

class ReleaseListError extends Error {
  readonly kind: ReleaseListErrorKind;

  constructor(kind: ReleaseListErrorKind) {
    super(kind === 'auth' ? 'The agency needs you to log in' : 'Could not read the release list');
    this.name = 'ReleaseListError';
    this.kind = kind;
  }
}

export interface PortalReleaseList<Entry> {
  releases: Entry[];
  hasList: boolean;
  fetchedAt?: number;
  /** Refreshes too. */
  isLoading: boolean;
  errorKind?: ReleaseListErrorKind;
  refresh: () => void;
}

async function fetchReleaseList<Entry>(route: string, options?: CallOptions) {
  const { ok, body } = await callServer<Partial<ReleaseList<Entry> & ReleaseListFailure>>(route, options);
  if (!ok || !body) throw new ReleaseListError(body?.reason === 'auth' ? 'auth' : 'read');
  const fetchedAt = typeof body.fetchedAt === 'number' ? body.fetchedAt : undefined;
  return { releases: body.releases ?? [], fetchedAt };
}

/** A read may start a browser and sign in, so only the user repeats one, also one that failed. */
function usePortalReleaseList<Entry>(queryKey: string[], agency: TrackedAgency): PortalReleaseList<Entry> {
  const route = `/api/microstock/${agency}/releases`;
  const queryClient = useQueryClient();
  const forGood = { queryKey, gcTime: Number.POSITIVE_INFINITY, retry: false };
  const { data, error, isFetching } = useQuery({
    ...forGood,
    queryFn: () => fetchReleaseList<Entry>(route),
    enabled: ({ state }) => state.data !== undefined || state.errorUpdateCount === 0,
    staleTime: Number.POSITIVE_INFINITY,
    refetchOnMount: false,
    refetchOnReconnect: false,
  });
  return {
    releases: data?.releases ?? [],
    hasList: data !== undefined,
    fetchedAt: data?.fetchedAt,
    isLoading: isFetching,
    errorKind: error instanceof ReleaseListError ? error.kind : error ? 'read' : undefined,
    refresh() {
      if (queryClient.isFetching({ queryKey }) > 0) return;
      const queryFn = async () => {
        await unlockPortals([agency]);
        return fetchReleaseList<Entry>(`${route}/refresh`, { method: 'POST' });
      };
      void queryClient.prefetchQuery({ ...forGood, queryFn, staleTime: 0 });
    },
  };
}

export const useAdobeReleaseList = () =>
  usePortalReleaseList<AdobeRelease>(ADOBE_RELEASES_QUERY_KEY, 'adobe');

export const useShutterstockReleaseList = () =>
  usePortalReleaseList<ShutterstockRelease>(SHUTTERSTOCK_RELEASES_QUERY_KEY, 'shutterstock');

async function fetchReleaseDocuments(): Promise<GettyReleaseEntry[]> {
  const { ok, body } = await callServer<Partial<DocumentsAnswer>>('/api/model-releases/documents');
  if (!ok) throw new Error('Could not read the release library');
  return body?.documents ?? [];
}

export function useReleaseDocuments() {
  const queryClient = useQueryClient();
  const queryKey = GETTY_RELEASE_DOCS_QUERY_KEY;
  const { data, isFetching, isError, isPending } = useQuery({
    queryKey,
    queryFn: fetchReleaseDocuments,
    staleTime: 30_000,
    retry: false,
  });
  return {
    documents: data ?? [],
    isLoading: isFetching,
    isError,
    /** The first read has not ended. */
    isPending,
    isEmpty: !isFetching && !isError && data?.length === 0,
    refresh: () => void queryClient.invalidateQueries({ queryKey }),
  };
}
