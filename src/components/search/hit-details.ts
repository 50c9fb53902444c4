import { getClientLogger } from '../../lib/client/client-log';
import { fetchHitRecords } from '../../lib/search/lookups';
import { SEARCH_REREAD_CHUNK, searchPathsTouched } from '../../lib/view/search-options';
import type { Store } from '../../lib/view/store';
import type { GridFile } from '../workspace/lists/grid-file';
import { listedFacts } from './hits';
import type { SearchState } from './search-state';

/** Reads the full records of hits, each when it is first needed and again when its file has changed. */
export interface HitDetails {
  /** The files whose records are needed now, the most urgent first. Those not read yet are. */
  want: (paths: readonly string[]) => void;
  /** What an upload or an edit reports: the names of the files that it has changed. */
  reread: (names: readonly string[]) => Promise<void>;
}

/** Rows that are only scrolled past are not worth a request. The first ones are: somebody waits for them. */
const SETTLED_MS = 100;
const BATCH_SIZE = 1000;

export function createHitDetails(search: Store<SearchState>): HitDetails {
  let hits = search.get().hits;
  let wanted: readonly string[] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isReading = false;
  /** Counts the requests. */
  let clock = 0;
  /** Which request each record came from. An earlier one may answer later, and must not win. */
  let readBy = new Map<string, number>();
  /** Files that changed while a list was on its way, which may tell their old state. */
  let changedNames: readonly string[] = [];

  const readWantedSoon = () => {
    clearTimeout(timer);
    timer = setTimeout(readWanted, readBy.size > 0 ? SETTLED_MS : 0);
  };

  /** One request at a time: at its end, what matters is what is wanted then. */
  const readWanted = async () => {
    if (isReading) return;
    isReading = true;
    for (let batch = nextBatch(); batch.length > 0; batch = nextBatch()) {
      const failure = await read(batch);
      if (failure) giveUp(batch);
    }
    isReading = false;
  };

  const nextBatch = () => wanted.filter((path) => !readBy.has(path)).slice(0, BATCH_SIZE);

  /** What it failed with, or undefined. */
  const read = async (paths: readonly string[]): Promise<unknown> => {
    clock += 1;
    const number = clock;
    const readFor = hits;
    try {
      const { enriched } = await fetchHitRecords(paths);
      if (hits !== readFor) return undefined;
      const details = new Map(search.get().details);
      paths.forEach((path, at) => {
        if ((readBy.get(path) ?? 0) > number) return;
        readBy.set(path, number);
        const record = enriched[at];
        if (record) details.set(path, { ...record, createdTime: record.modifiedTime, __state: 'enriched' });
      });
      search.set({ details });
      return undefined;
    } catch (error) {
      getClientLogger('files').warn('Details of search results could not be read', {
        op: 'enrich',
        error: String(error),
        count: paths.length,
      });
      return hits === readFor ? error : undefined;
    }
  };

  const giveUp = (paths: readonly string[]) => {
    for (const path of paths) readBy.set(path, readBy.get(path) ?? 0);
    search.set({ unreadable: new Set([...search.get().unreadable, ...paths]) });
  };

  const reread = async (names: readonly string[]) => {
    if (search.get().isLoading) changedNames = [...changedNames, ...names];
    const touched = searchPathsTouched(hits.paths, names);
    for (let start = 0; start < touched.length; start += SEARCH_REREAD_CHUNK) {
      const failure = await read(touched.slice(start, start + SEARCH_REREAD_CHUNK));
      if (failure) search.set({ isStale: true });
    }
  };

  search.subscribe(() => {
    if (search.get().hits === hits) return;
    hits = search.get().hits;
    readBy = new Map();
    if (hits.paths.length === 0) wanted = [];
    readWantedSoon();
    const names = changedNames;
    changedNames = [];
    void reread(names);
  });

  return {
    want(paths) {
      wanted = paths;
      readWantedSoon();
    },
    reread,
  };
}

/** What is known already is shown until it is read again, with what the new list says of it. */
export function detailsKept(
  details: ReadonlyMap<string, GridFile>,
  hits: SearchState['hits'],
): Map<string, GridFile> {
  const kept = new Map<string, GridFile>();
  if (details.size === 0) return kept;
  hits.paths.forEach((path, at) => {
    const file = details.get(path);
    if (!file) return;
    const facts = listedFacts(hits, at);
    const isSame = Object.entries(facts).every(([name, value]) => file[name as keyof GridFile] === value);
    kept.set(path, isSame ? file : { ...file, ...facts });
  });
  return kept;
}
