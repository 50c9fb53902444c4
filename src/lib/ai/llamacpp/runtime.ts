import { useCallback, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type {
  DeleteModelsAnswer,
  LlamacppModel,
  LlamacppModelsAnswer,
  LlamacppStatus,
  ProvisionFrame,
  ProvisionProgress,
} from '../../../../common/ai/llamacpp';
import { describeServerError, fetchJson, ServerError } from '../../client/api';
import { useOneRequest } from '../../client/one-request';
import { followDownload } from '../download-stream';

const ROUTES = '/api/ai/llamacpp';

/** How the server refuses a deletion while a batch runs, and what `error` then holds. */
const BATCH_ACTIVE_STATUS = 409;
export const BATCH_ACTIVE = 'batch-active';

interface Installed {
  /** Null until it has been read. */
  status: LlamacppStatus | null;
  models: LlamacppModel[];
}

export interface LlamacppRuntimeState extends Installed {
  busy: 'runtime' | 'model' | null;
  progress: ProvisionProgress | null;
  error: string;
  setError: (error: string) => void;
  refresh: () => Promise<void>;
  /** The downloads answer whether they came to a good end. */
  provisionRuntime: () => Promise<boolean>;
  downloadModel: (id: string) => Promise<boolean>;
  /** A part of a model stays on the disk, and the next download goes on from there. */
  cancel: () => void;
  deleteRuntime: () => Promise<void>;
  /** Answers the bytes that were freed. */
  deleteModels: () => Promise<number>;
}

/** What there is of llama.cpp and its models, and the ways to change it. A download ends with its component. */
export function useLlamacppRuntime(): LlamacppRuntimeState {
  const { t } = useTranslation();
  const download = useOneRequest();
  const [installed, setInstalled] = useState<Installed>({ status: null, models: [] });
  const [busy, setBusy] = useState<LlamacppRuntimeState['busy']>(null);
  const [progress, setProgress] = useState<ProvisionProgress | null>(null);
  const [error, setError] = useState('');

  // After a failed read, what was known stays.
  const refresh = useCallback(() => readInstalled().then(setInstalled, () => {}), []);
  useEffect(() => void refresh(), [refresh]);

  const run = async (kind: 'runtime' | 'model', route: string, body: object): Promise<boolean> => {
    const signal = download.begin();
    setError('');
    setProgress(null);
    setBusy(kind);
    let hasArrived = false;
    try {
      const last = await followDownload<ProvisionFrame>(`${ROUTES}/${route}`, {
        body,
        signal,
        onFrame: (frame) => frame.done || setProgress(frame),
      });
      if ('reason' in last) setError(last.error || last.reason);
      else hasArrived = true;
    } catch (failure) {
      if (!signal.aborted) setError(describeServerError(failure, t));
    }
    // Still busy meanwhile, so that no button offers what has just been fetched.
    await refresh();
    if (download.isLatest(signal)) {
      setBusy(null);
      setProgress(null);
    }
    return hasArrived && !signal.aborted;
  };

  const remove = async (route: string): Promise<number> => {
    setError('');
    try {
      const answer = await fetchJson<Partial<DeleteModelsAnswer>>(`${ROUTES}/${route}`, { method: 'POST' });
      await refresh();
      return answer.freedBytes ?? 0;
    } catch (failure) {
      setError(isBatchActive(failure) ? BATCH_ACTIVE : describeServerError(failure, t));
      return 0;
    }
  };

  return {
    ...installed,
    busy,
    progress,
    error,
    setError,
    refresh,
    provisionRuntime: () => run('runtime', 'provision-runtime', {}),
    downloadModel: (model) => run('model', 'download-model', { model }),
    cancel: download.abort,
    deleteRuntime: async () => void (await remove('delete-runtime')),
    deleteModels: () => remove('delete-models'),
  };
}

/** The setup dialog outside the settings. It closes itself once the entry that it was opened for can run. */
export function useLlamacppSetup() {
  const state = useLlamacppRuntime();
  const [showSetup, setShowSetup] = useState(false);
  const [entryId, setEntryId] = useState('');

  const isInstalled = state.models.some(({ id, installed }) => id === entryId && installed);
  if (showSetup && !state.busy && state.status?.runtimeInstalled && isInstalled) setShowSetup(false);

  return {
    ...state,
    showSetup,
    entryId,
    async openSetup(id?: string) {
      // Files may have been deleted in the settings since the last read.
      await state.refresh();
      if (id) setEntryId(id);
      state.setError('');
      setShowSetup(true);
    },
    dismiss: () => setShowSetup(false),
  };
}

async function readInstalled(): Promise<Installed> {
  const [status, { models = [] }] = await Promise.all([
    fetchJson<LlamacppStatus>(`${ROUTES}/status`),
    fetchJson<Partial<LlamacppModelsAnswer>>(`${ROUTES}/models`),
  ]);
  return { status, models };
}

/** A download in another window is refused with the same status. */
function isBatchActive(failure: unknown): boolean {
  return (
    failure instanceof ServerError &&
    failure.status === BATCH_ACTIVE_STATUS &&
    failure.code !== 'download_active'
  );
}
