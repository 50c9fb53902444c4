import { useEffect, useState } from 'react';

interface OneRequest {
  /** Aborts the request under way, and gives the signal of the next. */
  begin: () => AbortSignal;
  abort: () => void;
  /** False once another has begun: the state is then that one's. */
  isLatest: (signal: AbortSignal) => boolean;
}

/** One request at a time, which ends with the component that made it. */
export function useOneRequest(): OneRequest {
  const [request] = useState((): OneRequest => {
    let current: AbortController | undefined;
    return {
      begin() {
        current?.abort();
        current = new AbortController();
        return current.signal;
      },
      abort: () => current?.abort(),
      isLatest: (signal) => current?.signal === signal,
    };
  });
  useEffect(() => request.abort, [request]);
  return request;
}
