import type { QueryClient } from '@tanstack/react-query';
import type { GenerationRequest } from '../../../../common/releases/generation';
import type {
  ModelDetailAnswer,
  ReleaseModel,
  ReleaseModelSummary,
} from '../../../../common/releases/models';
import { fetchReleaseModelDetail, fetchReleaseModels } from '../../../lib/releases/library';
import { GETTY_RELEASE_DOCS_QUERY_KEY } from '../../../lib/releases/release-lists';
import { createStore } from '../../../lib/view/store';

export interface ReleaseManagerState {
  /** Null until the server has answered. */
  models: ReleaseModelSummary[] | null;
  releaseTotal: number;
  selectedId: number | null;
  /** Its name is still to be typed. */
  addedId: number | null;
  detail: ModelDetailAnswer | null;
  refreshing: boolean;
  generateOpen: boolean;
  importOpen: boolean;
  creatorOpen: boolean;
  importing: boolean;
  generating: boolean;
  pendingDelete: ReleaseModel | null;
  /** An object, so that the same words said twice are two notices. */
  notice: { text: string; tone: 'success' | 'warning' } | null;
  preview: { request: GenerationRequest; docs: string[] } | null;
  blankPreview: string;
  photoVersion: number;
}

export type ManagerCore = ReturnType<typeof createManagerCore>;

/** What the tab shows, and how it is read again. */
export function createManagerCore(queryClient: QueryClient) {
  const store = createStore<ReleaseManagerState>({
    models: null,
    releaseTotal: 0,
    selectedId: null,
    addedId: null,
    detail: null,
    refreshing: false,
    generateOpen: false,
    importOpen: false,
    creatorOpen: false,
    importing: false,
    generating: false,
    pendingDelete: null,
    notice: null,
    preview: null,
    blankPreview: '',
    photoVersion: 0,
  });
  let turn: Promise<unknown> = Promise.resolve();

  async function read(): Promise<void> {
    const { models, releaseTotal } = await fetchReleaseModels();
    store.set({ models, releaseTotal });
    await readDetail();
  }

  async function readDetail(): Promise<void> {
    const { selectedId } = store.get();
    const detail = selectedId === null ? null : await fetchReleaseModelDetail(selectedId);
    if (store.get().selectedId === selectedId) store.set({ detail });
  }

  const say = (text: string) => store.set({ notice: { text, tone: 'warning' } });
  const sayDone = (text: string) => store.set({ notice: { text, tone: 'success' } });
  const sayUnread = () => say('Could not read the release library.');

  /**
   * One thing after the other. Else an earlier stroke of a signature could overtake a later one, and a model could
   * be shown, or printed, as it was before the last edit.
   */
  function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = turn.then(work);
    turn = result.catch(() => {});
    return result;
  }

  return {
    store,
    queryClient,
    say,
    sayDone,
    inTurn,
    load: () => inTurn(read).catch(sayUnread),
    loadDetail: () => inTurn(readDetail).catch(sayUnread),
    /** Changes the library and shows what it holds afterwards, whatever the answer was. */
    change: <Result>(request: () => Promise<Result>) =>
      inTurn(async () => {
        const result = await request();
        // What became of the change is the news, and must not be replaced by a notice about this read.
        await read().catch(() => {});
        void queryClient.invalidateQueries({ queryKey: GETTY_RELEASE_DOCS_QUERY_KEY });
        return result;
      }),
  };
}
