import { useQuery } from '@tanstack/react-query';
import { firstEndpoint } from '../../../../common/ai/endpoints';
import type { OllamaModelsAnswer } from '../../../../common/ai/ollama';
import { callServer } from '../../client/api';

export interface OllamaModels {
  models: string[];
  isLoading: boolean;
  error: string | null;
  refetch: () => void;
}

/** The models installed at an address. Of several addresses the first is asked: all must hold the same model. */
export function useOllamaModels(urls: string, enabled: boolean): OllamaModels {
  const url = firstEndpoint(urls).trim();
  const isAsked = enabled && url !== '';
  const { data, error, isFetching, refetch } = useQuery({
    queryKey: ['ollama-models', url],
    queryFn: ({ signal }) => fetchModels(url, signal),
    enabled: isAsked,
    retry: false,
    gcTime: 0,
  });
  return {
    models: isAsked && !error && data ? data : [],
    isLoading: isFetching,
    error: error?.message ?? null,
    refetch: () => void (isAsked && refetch()),
  };
}

async function fetchModels(url: string, signal: AbortSignal): Promise<string[]> {
  const address = `/api/ai/ollama/models?url=${encodeURIComponent(url)}`;
  const { ok, body } = await callServer<OllamaModelsAnswer>(address, { signal });
  if (!ok || !body) throw new Error('Cannot reach Ollama models API');
  if (!body.ok) throw new Error(body.error || 'Failed to fetch models');
  return body.models;
}
