import Router from '@koa/router';
import type { ConsentChoice } from '../../../common/ai/batch';
import { type OllamaModelsAnswer, PINNED_OLLAMA_URL, type PinnedFrame } from '../../../common/ai/ollama';
import { getActiveBatchId, hasPendingConsent, resolvePendingConsent } from '../../ai/core/batch-state';
import { listOllamaModels } from '../../ai/ollama/ollama-api';
import { ensureOllamaRunning, stopOurSpawnedOllama } from '../../ai/ollama/ollama-server';
import { fullOllamaUrl } from '../../ai/ollama/runtime';
import { clientSignal } from '../../lib/http/client-signal';
import { plainError } from '../../lib/http/plain-error';
import { bodyOf } from '../../lib/http/request-body';
import { textOf } from '../../lib/http/request-values';
import { setupSse } from '../../lib/http/sse-channel';
import { setSetting } from '../../services/storage/settings';

const pinned = () => import('../../ai/ollama/pinned');

const CHOICES: readonly ConsentChoice[] = ['always', 'once', 'cancel'];
const PINNED_START_SECONDS = 8;

export const ollamaRoutes = new Router();

ollamaRoutes.post('/api/ai/ollama/consent', (ctx) => {
  const body = bodyOf(ctx);
  const batchId = textOf(body.batchId);
  const choice = CHOICES.find((known) => known === body.choice);
  if (!batchId || !choice) return plainError(ctx, 400, "Missing or invalid 'batchId' / 'choice'");
  if (getActiveBatchId() !== batchId || !hasPendingConsent()) {
    return plainError(ctx, 410, 'No pending consent for this batch');
  }
  if (choice === 'always') setSetting('auto_manage_ollama', 'true');
  resolvePendingConsent(choice);
  ctx.body = { ok: true };
});

ollamaRoutes.get('/api/ai/ollama/status', async (ctx) => {
  const { checkOllamaSetup } = await import('../../ai/batch/readiness/ollama-setup');
  ctx.body = await checkOllamaSetup();
});

ollamaRoutes.get('/api/ai/ollama/models', async (ctx) => {
  const url = textOf(ctx.query.url);
  if (!url) return plainError(ctx, 400, "Missing 'url' query parameter");
  const list = await listOllamaModels(fullOllamaUrl(url));
  const failure = (status?: number) =>
    status ? `Ollama returned ${status}` : `Cannot connect to Ollama at ${url}`;
  ctx.body = (
    list.ok ? list : { ok: false, models: [], error: failure(list.status) }
  ) satisfies OllamaModelsAnswer;
});

// The download goes on when the client leaves.
ollamaRoutes.post('/api/ai/ollama/pull', async (ctx) => {
  const body = bodyOf(ctx);
  const [model, url] = [textOf(body.model), textOf(body.ollamaUrl)];
  if (!model || !url) return plainError(ctx, 400, "Missing 'model' or 'ollamaUrl' in request body");
  const { pullOllamaModel } = await import('../../ai/ollama/pull');
  const stream = setupSse(ctx);
  await pullOllamaModel(url, model, stream.send);
  stream.end();
});

ollamaRoutes.post('/api/ai/ollama/provision-pinned', async (ctx) => {
  const signal = clientSignal(ctx);
  const { PinnedProvisionError, provisionPinnedOllama } = await pinned();
  const stream = setupSse(ctx);
  const send: (frame: PinnedFrame) => void = stream.send;
  try {
    await provisionPinnedOllama(({ phase, ...bytes }) => send({ status: phase, ...bytes, done: false }), {
      signal,
    });
    // So that the test and the list of models work at once.
    await ensureOllamaRunning(PINNED_OLLAMA_URL, PINNED_START_SECONDS);
    send({ status: 'done', done: true });
  } catch (error) {
    const reason = error instanceof PinnedProvisionError ? error.reason : 'error';
    send({ status: 'error', done: true, error: (error as Error).message || 'Provisioning failed', reason });
  }
  stream.end();
});

ollamaRoutes.get('/api/ai/ollama/pinned-status', async (ctx) => {
  const { isPinnedProvisioned, pinnedAsset } = await pinned();
  const provisioned = isPinnedProvisioned();
  ctx.body = { provisioned, available: provisioned || pinnedAsset() !== undefined };
});

ollamaRoutes.post('/api/ai/ollama/pinned-delete', async (ctx) => {
  try {
    await stopOurSpawnedOllama();
    await (await pinned()).removePinnedOllama();
    ctx.body = { ok: true };
  } catch (error) {
    ctx.body = { ok: false, error: (error as Error).message || 'Delete failed' };
  }
});
