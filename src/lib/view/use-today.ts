import { useSyncExternalStore } from 'react';
import { localDay } from '../../../common/local-time';

const MINUTE_MS = 60_000;

/** The local day, YYYY-MM-DD. A page stays open overnight, and nothing else may change on it by the morning. */
export function useToday(): string {
  return useSyncExternalStore(everyMinute, () => localDay(new Date()));
}

function everyMinute(look: () => void): () => void {
  const timer = setInterval(look, MINUTE_MS);
  return () => clearInterval(timer);
}
