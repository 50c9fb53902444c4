import { useEffect, useState } from 'react';

const AI_SENT_NOTICE_MS = 2000;

type AiSendState = { kind: 'idle' | 'pending' } | { kind: 'confirmed'; count: number };

const IDLE: AiSendState = { kind: 'idle' };

/** How the request to describe a selection stands. Another `key` is another selection, which starts idle. */
export function useAiSendState(key: string) {
  const [sent, setSent] = useState({ key, state: IDLE });
  if (sent.key !== key) setSent({ key, state: IDLE });

  useEffect(() => {
    if (sent.state.kind !== 'confirmed') return;
    const timer = setTimeout(setSent, AI_SENT_NOTICE_MS, { ...sent, state: IDLE });
    return () => clearTimeout(timer);
  }, [sent]);

  const trigger = async (request: () => Promise<readonly unknown[]>) => {
    const pending: typeof sent = { key, state: { kind: 'pending' } };
    setSent(pending);
    const { length: count } = await request().catch(() => []);
    const state: AiSendState = count > 0 ? { kind: 'confirmed', count } : IDLE;
    setSent((now) => (now === pending ? { key, state } : now));
  };
  return { state: sent.state, trigger };
}
