import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useState } from 'react';
import type { BatchProgress, ConsentChoice } from '../../../common/ai/batch';
import { useBatchRecognition } from '../../lib/ai/batch-recognition';
import { sendTakeoverConsent } from '../../lib/ai/requests';
import { ALL_FOLDER_CONTENTS } from '../../lib/client/queries';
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

/** Calls back each time a batch that was followed is over. */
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
  const { subscribeBatch } = useBatchRecognition();
  const [question, setQuestion] = useState<TakeoverQuestion | null>(null);

  useEffect(() => {
    let isAlive = true;
    let timer: ReturnType<typeof setTimeout> | undefined;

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
      await subscribeBatch((event) => {
        hasEnded = event.status === 'batch_done';
        // Whatever follows a question, also in a replay, shows that the batch waits no longer.
        setQuestion(questionIn(event));
        if (event.status === 'completed') readAgain(queryClient, event.currentFile);
      });
      if (!isAlive) return false;
      setQuestion(null);
      void queryClient.invalidateQueries({ queryKey: ALL_FOLDER_CONTENTS });
      for (const listener of endListeners) listener();
      return hasEnded;
    };

    void look();
    return () => {
      isAlive = false;
      clearTimeout(timer);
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
  // Files may be done faster than a large folder is read, so a read under way is left to finish.
  for (const queryKey of [['folder-data'], ALL_FOLDER_CONTENTS]) {
    void queryClient.invalidateQueries({ queryKey }, { cancelRefetch: false });
  }
  announceAiFiles([path]);
}
