import { useCallback, useState } from 'react';
import type { OllamaSetupStatus } from '../../../../common/ai/readiness';
import { callServer } from '../../client/api';

export const OLLAMA_DOWNLOAD_PAGE = 'https://ollama.com/download';

export type OllamaStatusPhase =
  | { phase: 'idle' | 'checking' | 'ok' }
  | { phase: 'model_missing'; status: OllamaSetupStatus }
  | { phase: 'not_running'; ollamaUrl: string }
  | { phase: 'error'; message: string };

/** Whether Ollama runs and has the models. Asks only on `recheck`, for the server then tries to start it. */
export function useOllamaStatus() {
  const [state, setState] = useState<OllamaStatusPhase>({ phase: 'idle' });
  const recheck = useCallback(() => {
    setState({ phase: 'checking' });
    void readOllamaStatus().then(setState);
  }, []);
  return { state, recheck };
}

/** The status, and whether the user has asked to mend it. */
export function useOllamaSetupPrompt() {
  const { state, recheck } = useOllamaStatus();
  const [showSetup, setShowSetup] = useState(false);
  if (showSetup && state.phase === 'ok') setShowSetup(false);
  return {
    ollamaState: state,
    showSetup,
    recheck,
    openSetup() {
      recheck();
      setShowSetup(true);
    },
    dismiss: () => setShowSetup(false),
  };
}

async function readOllamaStatus(): Promise<OllamaStatusPhase> {
  try {
    const { ok, body: status } = await callServer<OllamaSetupStatus>('/api/ai/ollama/status');
    if (!ok || !status) return { phase: 'error', message: 'Cannot reach Ollama status API' };
    if (!status.ollamaRunning) return { phase: 'not_running', ollamaUrl: status.ollamaUrl };
    if (!status.visionModelFound || !status.extractModelFound) return { phase: 'model_missing', status };
    return { phase: 'ok' };
  } catch (error) {
    return { phase: 'error', message: (error as Error).message || 'Failed to check Ollama status' };
  }
}
