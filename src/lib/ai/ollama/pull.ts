import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PullFrame } from '../../../../common/ai/ollama';
import type { OllamaSetupStatus } from '../../../../common/ai/readiness';
import { describeServerError } from '../../client/api';
import { useOneRequest } from '../../client/one-request';
import { followDownload } from '../download-stream';

/** Has Ollama download a model. It cannot be stopped: Ollama goes on when nobody listens any more. */
async function pullOllamaModel(
  model: string,
  ollamaUrl: string,
  onFrame: (frame: PullFrame) => void,
): Promise<void> {
  const { error } = await followDownload('/api/ai/ollama/pull', { body: { model, ollamaUrl }, onFrame });
  if (error) throw new Error(error);
}

type PullState =
  | { view: 'confirm' | 'done' }
  | { view: 'pulling'; model: string; progress: PullFrame | null }
  | { view: 'error'; error: string };

/** Pulls the missing models one after the other. Once its component is gone, no further one is begun. */
export function useModelPulls(status: OllamaSetupStatus) {
  const { t } = useTranslation('ai');
  const run = useOneRequest();
  const [state, setState] = useState<PullState>({ view: 'confirm' });
  const models = missingModels(status);

  const start = async () => {
    const signal = run.begin();
    try {
      for (const model of models) {
        const show = (progress: PullFrame | null) => setState({ view: 'pulling', model, progress });
        show(null);
        await pullOllamaModel(model, status.ollamaUrl, show);
        if (signal.aborted) return;
      }
      setState({ view: 'done' });
    } catch (error) {
      setState({ view: 'error', error: describeServerError(error, t) || t('pinned.downloadFailed') });
    }
  };

  return { models, state, start };
}

function missingModels(status: OllamaSetupStatus): string[] {
  const names = new Set<string>();
  if (!status.visionModelFound) names.add(status.visionModel);
  if (!status.extractModelFound) names.add(status.extractModel);
  return [...names];
}
