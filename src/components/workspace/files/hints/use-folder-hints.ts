import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { useTranslation } from 'react-i18next';
import type { FolderData } from '../../../../../common/library/records';
import { describeServerError } from '../../../../lib/client/api';
import { parentFolderOf } from '../../../../lib/files/paths';
import { retryUnlessSourceUnavailable } from '../../../../lib/files/sources';
import { fetchFolderData, type HintAction, runHintAction } from '../../../../lib/folders/folder-data';
import { notify } from '../../../../lib/shell/toast';
import type { Coordinates } from './coordinates';
import {
  changeHintsInOrder,
  finishHints,
  type HintDraft,
  hintDraftOf,
  hintsKey,
  keepStoredHints,
  saveHints,
  showHints,
  showHintsSaved,
  subscribeHintDrafts,
  typeHints,
} from './hint-drafts';

/** What runs, for the buttons that started it. */
export interface FolderHints {
  /** As typed, else as stored; undefined while they cannot be read, and then nothing can be edited. */
  values: FolderData | undefined;
  error: unknown;
  retry: () => void;
  saveStatus: HintDraft['status'];
  isBusy: (action: HintAction) => boolean;
  type: (values: Partial<FolderData>) => void;
  /** When a field is left: what was typed is saved at once. */
  finish: () => void;
  copyFromParent: () => void;
  syncCategories: () => void;
  clearGps: () => void;
  setGpsEnabled: (enabled: boolean) => void;
  setGpsZoom: (place: 'location' | 'keywords', level: number) => void;
  /** Without a date the stored one stays. */
  setShootDate: (auto: boolean, date?: string) => void;
  /** Of the given file, else of any in the folder. */
  detectLocation: (file: string | null) => void;
  /** Tells whether the place was found. */
  resolveCoords: (coordinates: Coordinates) => Promise<boolean>;
}

const FRESH_MS = 60_000;
const UNREADABLE_RETRY_MS = 10_000;

/** One folder's hints. For another folder the caller mounts anew. */
export function useFolderHints(folder: string): FolderHints {
  const queryClient = useQueryClient();
  const { t } = useTranslation();
  const [running, setRunning] = useState<readonly HintAction[]>([]);
  const { data, error, refetch } = useQuery({
    queryKey: hintsKey(folder),
    queryFn: ({ signal }) => fetchFolderData(folder, signal),
    staleTime: FRESH_MS,
    retry: retryUnlessSourceUnavailable,
    // A drive that slept comes back without telling anybody.
    refetchInterval: ({ state }) => (state.status === 'error' ? UNREADABLE_RETRY_MS : false),
  });
  const { typed, status } = useSyncExternalStore(subscribeHintDrafts, () => hintDraftOf(folder));
  const values = useMemo(() => data && { ...data, ...typed }, [data, typed]);

  useEffect(() => () => void finishHints(folder), [folder]);

  /** Undefined when it failed; the user has then been told why. */
  const run = async <Result>(
    action: HintAction,
    work: () => Promise<Result>,
  ): Promise<Result | undefined> => {
    setRunning((running) => [...running, action]);
    try {
      return await work();
    } catch (error) {
      notify.error(describeServerError(error, t));
      return undefined;
    } finally {
      setRunning((running) => running.filter((other) => other !== action));
    }
  };

  const post = <Body>(action: HintAction, body: object = {}): Promise<Body> =>
    runHintAction(folder, action, body);

  /** Changes a few values, each through its own route, and shows what is stored then. */
  const change = async (action: HintAction, body?: object) => {
    const stored = await post<Partial<FolderData>>(action, body);
    await keepStoredHints(queryClient, folder, stored);
  };

  const type = (values: Partial<FolderData>) => typeHints(queryClient, folder, values);
  const inOrder = (work: () => Promise<void>) => changeHintsInOrder(queryClient, folder, work);

  /** What was typed must not be lost with a failed call: it is then saved like any other field. */
  const changeTyped = (action: HintAction, body: object, typedValues: Partial<FolderData>) => {
    showHints(queryClient, folder, typedValues);
    return run(action, () => inOrder(() => change(action, body)).catch(() => type(typedValues)));
  };

  /** The server works with what is stored, so that has to be what the user sees. It may take long. */
  const runOnStored = <Result>(action: HintAction, work: () => Promise<Result>) =>
    run(action, async () => {
      await saveHints(folder);
      await inOrder(async () => {});
      return work();
    });

  return {
    values,
    error: data ? null : error,
    retry: () => void refetch(),
    saveStatus: status,
    isBusy: (action) => running.includes(action),
    type,
    finish: () => void finishHints(folder),
    copyFromParent: () =>
      void run('copy-from-parent', async () => {
        const parent = parentFolderOf(folder);
        if (parent === folder || parent === '') return;
        const inherited = await fetchFolderData(parent);
        const stored = queryClient.getQueryData<FolderData>(hintsKey(folder));
        if (stored) type(inheritedHints({ ...stored, ...hintDraftOf(folder).typed }, inherited));
      }),
    syncCategories: () =>
      void runOnStored('sync-categories', async () => {
        await post('sync-categories');
        // Without a category there was nothing to apply.
        if (values?.category || values?.category2) showHintsSaved(queryClient, folder);
        await queryClient.invalidateQueries({ queryKey: ['metadata'] });
      }),
    clearGps: () => void run('clear-gps', () => inOrder(() => change('clear-gps'))),
    setGpsEnabled: (enabled) =>
      void run('set-gps-enabled', () => inOrder(() => change('set-gps-enabled', { enabled }))),
    setGpsZoom: (place, level) =>
      void changeTyped('set-gps-zoom', { [place]: level }, { [`gps-${place}-zoom`]: String(level) }),
    setShootDate: (auto, date) => {
      const typedDate = date === undefined ? {} : { 'shoot-date': date };
      const values = { 'shoot-date-auto': String(auto), ...typedDate };
      void changeTyped('set-shoot-date', { auto, date }, values);
    },
    detectLocation: (file) =>
      void runOnStored('detect-location', () => change('detect-location', file ? { file } : {})),
    resolveCoords: async (coordinates) => {
      const found = await runOnStored('resolve-coords', async () => {
        await change('resolve-coords', coordinates);
        return true;
      });
      return found ?? false;
    },
  };
}

/** What the parent has and the folder lacks. A date that the parent takes from its own files says nothing here. */
function inheritedHints(own: FolderData, parent: FolderData): Partial<FolderData> {
  const { keywords, location, 'shoot-date': date, 'shoot-date-auto': auto } = parent;
  const hasOwnDate = own['shoot-date'] !== '' || own['shoot-date-auto'] !== '';
  return {
    ...(keywords && !own.keywords && { keywords }),
    ...(location && !own.location && { location }),
    ...(auto === 'false' && date && !hasOwnDate && { 'shoot-date': date, 'shoot-date-auto': auto }),
  };
}
