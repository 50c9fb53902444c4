import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useState } from 'react';
import type { BatchProgress, ConsentChoice } from '../../../common/ai/batch';
import { useBatchRecognition } from '../../lib/ai/batch-recognition';
import { sendTakeoverConsent } from '../../lib/ai/requests';
import { readListingsSoon } from '../../lib/folders/listing/folder-refresh';
import { fetchAiBatchStatus } from '../../lib/jobs/runs';
import { settingsQuery } from '../../lib/settings/settings';
import { announceAiFiles } from './file-news';

const POLL_MS = 2000;

/** The batch waits to hear whether it may end an Ollama that it did not start. */
export interface TakeoverQuestion {
  batchId: string;
  text: string;
}

export interface BatchFollower {
  question: TakeoverQuestion | null;
  /** Rejects when the server could not be told; the question stays then. */
  answer: (choice: ConsentChoice) => Promise<void>;
}

const endListeners = new Set<() => void>();

/** Calls back when a batch that was followed is over, and none has come after it: Auto has one for each file. */
export function useOnAiBatchEnd(callback: () => void): void {
  const onEnd = useEffectEvent(callback);
  useEffect(() => {
    const listener = () => onEnd();
    endListeners.add(listener);
    return () => void endListeners.delete(listener);
  }, []);
}

/** Follows every batch of the server, whoever started it, and has what it writes read again. */
export function useBatchFollower(): BatchFollower {
  const queryClient = useQueryClient();
  const subscribeBatch = useBatchRecognition();
  const [question, setQuestion] = useState<TakeoverQuestion | null>(null);

  useEffect(() => {
    let isAlive = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    let pause: ReturnType<typeof setTimeout> | undefined;

    const look = async () => {
      const status = await fetchAiBatchStatus();
      if (!isAlive) return;
      // A single recognition counts as running too, but has no stream.
      const hasEnded = status !== null && 'pendingPaths' in status && (await follow());
      // The next part of a large request is taken up at once. A stream that broke is not, or this would spin.
      if (isAlive) timer = setTimeout(look, hasEnded ? 0 : POLL_MS);
    };

    const follow = async () => {
      let hasEnded = false;
      clearTimeout(pause);
      await subscribeBatch((event) => {
        hasEnded = event.status === 'batch_done';
        // Whatever follows a question, also in a replay, shows that the batch waits no longer.
        setQuestion(questionIn(event));
        if (event.status === 'completed') readAgain(queryClient, event.currentFile);
      });
      if (!isAlive) return false;
      setQuestion(null);
      void readListingsSoon(queryClient);
      pause = setTimeout(() => {
        for (const listener of endListeners) listener();
      }, POLL_MS);
      return hasEnded;
    };

    void look();
    return () => {
      isAlive = false;
      clearTimeout(timer);
      clearTimeout(pause);
    };
  }, [queryClient, subscribeBatch]);

  const answer = async (choice: ConsentChoice) => {
    if (!question) return;
    await sendTakeoverConsent(question.batchId, choice);
    setQuestion((shown) => (shown === question ? null : shown));
    if (choice === 'always') void queryClient.invalidateQueries({ queryKey: settingsQuery.queryKey });
  };
  return { question, answer };
}

function questionIn({ needsConsent, batchId, error = '' }: BatchProgress): TakeoverQuestion | null {
  return needsConsent && batchId ? { batchId, text: error } : null;
}

function readAgain(queryClient: QueryClient, path: string): void {
  void queryClient.invalidateQueries({ queryKey: ['metadata', path] });
  void readListingsSoon(queryClient);
  announceAiFiles([path]);
}
