import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PinnedFrame } from '../../../../common/ai/ollama';
import { callServer, describeServerError } from '../../client/api';
import { useOneRequest } from '../../client/one-request';
import { followDownload } from '../download-stream';

/* The Ollama that Corvalo downloads and runs itself. */

export interface PinnedOllamaStatusState {
  /** Whether there is a build of it for the computer of the server. True until that is known. */
  available: boolean;
  showSetup: boolean;
  openSetup: () => void;
  /** Opens the dialog unless the download is there already. */
  offerSetup: () => Promise<void>;
  /** Deletes what is there first. */
  openReinstall: () => Promise<void>;
  dismiss: () => void;
}

export function usePinnedOllamaStatus(): PinnedOllamaStatusState {
  const request = useOneRequest();
  const [available, setAvailable] = useState(true);
  const [showSetup, setShowSetup] = useState(false);

  useEffect(() => {
    const signal = request.begin();
    void readStatus(signal).then((status) => signal.aborted || setAvailable(status?.available !== false));
  }, [request]);

  return {
    available,
    showSetup,
    openSetup: () => setShowSetup(true),
    async offerSetup() {
      // Not knowing counts as no: at worst a download is offered that ends at once.
      if (!(await readStatus())?.provisioned) setShowSetup(true);
    },
    async openReinstall() {
      await deletePinnedOllama();
      setShowSetup(true);
    },
    dismiss: () => setShowSetup(false),
  };
}

async function readStatus(signal?: AbortSignal) {
  const asking = callServer<{ provisioned: boolean; available: boolean }>('/api/ai/ollama/pinned-status', {
    signal,
  });
  return (await asking.catch(() => null))?.body;
}

export async function deletePinnedOllama(): Promise<void> {
  await callServer('/api/ai/ollama/pinned-delete', { method: 'POST' }).catch(() => {});
}

type PinnedDownload =
  | { view: 'confirm' | 'done' }
  | { view: 'downloading'; progress: Extract<PinnedFrame, { done: false }> | null }
  | { view: 'error'; error: string };

/** The download ends, and the server clears up, when the component goes away. */
export function usePinnedDownload(onProvisioned?: () => void) {
  const { t } = useTranslation('ai');
  const request = useOneRequest();
  const [state, setState] = useState<PinnedDownload>({ view: 'confirm' });

  const start = async () => {
    const signal = request.begin();
    setState({ view: 'downloading', progress: null });
    try {
      const last = await followDownload<PinnedFrame>('/api/ai/ollama/provision-pinned', {
        signal,
        onFrame: (frame) => frame.done || setState({ view: 'downloading', progress: frame }),
      });
      if (last.status === 'error') throw new Error(last.error || t('pinned.downloadFailed'));
      setState({ view: 'done' });
      onProvisioned?.();
    } catch (error) {
      if (!signal.aborted) setState({ view: 'error', error: describeServerError(error, t) });
    }
  };

  return { state, start };
}

export function pinnedOllamaSizeHint(): string {
  if (navigator.userAgent.includes('Windows')) return '~1.93 GB';
  return navigator.userAgent.includes('Mac') ? '~127 MB' : '~127 MB–1.93 GB';
}
