import type { Backend } from '../../../common/ai/llamacpp';
import { isRecord, parseRecord } from '../../../common/json';
import { errorText } from '../../lib/error-text';
import { textOf } from '../../lib/http/request-values';
import { httpRequest } from '../../lib/http-client';
import { getLogger } from '../../lib/logger/registry';
import { pollUntil } from '../../lib/waits';
import { LLAMACPP_ROOT_URL } from './address';
import { readProcessRecord } from './process-record';
import { ensureApiKey } from './spawn-plan';

type WarmOutcome =
  { kind: 'ok' } | { kind: 'load-failed'; reason: string } | { kind: 'timeout'; lastStatus: string };

/** Enough to read some gigabytes from a slow disk. */
const LOAD_BUDGET_MS = { accel: 180_000, cpu: 600_000 };
const WARM_POLL_MS = 750;
const NUDGE_SPACING_MS = 2000;

/** Whether the router listens. That says nothing of its models. */
export async function probeHealth(): Promise<'ready' | 'loading' | 'down'> {
  try {
    const answer = await httpRequest(`${LLAMACPP_ROOT_URL}/health`, { timeoutMs: 5000 });
    await answer.text();
    if (answer.status === 503) return 'loading';
    return answer.ok ? 'ready' : 'down';
  } catch {
    return 'down';
  }
}

function loadBudgetMs(backend?: Backend | null): number {
  return !backend || backend === 'CPU' ? LOAD_BUDGET_MS.cpu : LOAD_BUDGET_MS.accel;
}

/**
 * Waits until the router has the entry in memory. A model on its way out may still claim to run, so only the
 * router's list decides, and a load request merely prompts it. Never fails; a stop ends it as a "timeout".
 */
export async function warmEntry(
  id: string,
  backend?: Backend | null,
  signal?: AbortSignal,
): Promise<WarmOutcome> {
  let lastStatus = 'unreachable';
  let nudgedAt = 0;
  let hasStartedLoad = false;

  const look = async (): Promise<WarmOutcome | undefined> => {
    const status = await statusOf(id);
    const value = textOf(status.value);
    lastStatus = value || 'unreachable';
    // The next question wakes a sleeping model; a load request would not.
    if (value === 'loaded' || value === 'sleeping') return { kind: 'ok' };
    // The router keeps the mark of an earlier failure, so it counts only after a load of our own.
    if (value === 'failed' || (hasStartedLoad && value === 'unloaded' && status.failed === true)) {
      return { kind: 'load-failed', reason: textOf(status.error) || 'load failed' };
    }
    const isAbsent = value === '' || value === 'unloaded';
    if (!isAbsent || signal?.aborted || Date.now() - nudgedAt <= NUDGE_SPACING_MS) return undefined;
    nudgedAt = Date.now();
    const reason = await requestLoad(id);
    if (reason !== undefined) return { kind: 'load-failed', reason };
    hasStartedLoad = true;
  };

  const budget = loadBudgetMs(backend);
  const waited = await pollUntil(look, { everyMs: WARM_POLL_MS, timeoutMs: budget, signal });
  if (waited.outcome === 'done') return waited.value;
  if (waited.outcome === 'timeout') {
    getLogger('ai').warn(
      `llamacpp: entry "${id}" never reached loaded within ${budget}ms (last status: ${lastStatus})`,
    );
  }
  return { kind: 'timeout', lastStatus };
}

/** Empty when the router does not answer or does not list the entry. */
async function statusOf(id: string): Promise<Record<string, unknown>> {
  const answer = await manage('/models', 5000).catch(() => undefined);
  const listed = parseRecord(answer?.text ?? '')?.data;
  const status: unknown = Array.isArray(listed) && listed.find((entry) => entry?.id === id)?.status;
  return isRecord(status) ? status : {};
}

/** Gives the reason when the router will not load it. */
async function requestLoad(id: string): Promise<string | undefined> {
  try {
    const { ok, status, text } = await manage('/models/load', 15_000, id);
    const isRunning = status === 400 && /already (running|loaded)/i.test(text);
    return ok || isRunning ? undefined : `HTTP ${status}: ${text}`;
  } catch (error) {
    return errorText(error);
  }
}

async function manage(path: string, timeoutMs: number, model?: string) {
  const record = readProcessRecord();
  const answer = await httpRequest(LLAMACPP_ROOT_URL + path, {
    headers: {
      'content-type': 'application/json',
      ...(record && { Authorization: `Bearer ${ensureApiKey(record.asset)}` }),
    },
    timeoutMs,
    ...(model !== undefined && { method: 'POST', body: JSON.stringify({ model }) }),
  });
  return { ok: answer.ok, status: answer.status, text: await answer.text() };
}
