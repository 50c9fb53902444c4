/* Whatever talks to a model is imported where it is used: the start of the program is quicker without it. */
import Router from '@koa/router';
import type { BatchStatus } from '../../../common/ai/batch';
import type { PreflightResult } from '../../../common/ai/readiness';
import type { ChatTurn } from '../../../common/ai/recognition';
import {
  followBatch,
  refusesBatch,
  runningBatchStatus,
  startPageBatch,
  stopBatch,
} from '../../ai/batch/batch';
import { AiRecognitionError } from '../../ai/core/errors';
import { errorText } from '../../lib/error-text';
import { plainError } from '../../lib/http/plain-error';
import { bodyOf } from '../../lib/http/request-body';
import { textListOf, textOf } from '../../lib/http/request-values';
import { setupSse } from '../../lib/http/sse-channel';
import { debugError } from '../../lib/logger/debug-log';

const connectionTests = () => import('../../ai/providers/configured-test');

/** The file of the latest single recognition. The end of any clears it. */
let activeRecognize: string | undefined;

export const aiRoutes = new Router();

aiRoutes.post('/api/ai/recognize', async (ctx) => {
  const path = textOf(bodyOf(ctx).path);
  if (!path) return plainError(ctx, 400, "Missing 'path' in request body");
  activeRecognize = path;
  try {
    const { recognizeAndSaveOnce } = await import('../../ai/recognition/save');
    ctx.body = await recognizeAndSaveOnce(path);
  } catch (error) {
    plainError(ctx, 500, errorText(error));
    if (error instanceof AiRecognitionError) ctx.body = { error: errorText(error), debugLog: error.debugLog };
  } finally {
    activeRecognize = undefined;
    import('../../ai/batch/unload').then(({ unloadOllamaModels }) => unloadOllamaModels()).catch(() => {});
  }
});

aiRoutes.post('/api/ai/batch', (ctx) => {
  if (refusesBatch('page')) return plainError(ctx, 409, 'Batch already running');
  const body = bodyOf(ctx);
  const paths = textListOf(body.paths);
  if (!paths?.length) return plainError(ctx, 400, "Missing or empty 'paths' array");
  const keywordsOverride = typeof body.keywordsOverride === 'string' ? body.keywordsOverride : undefined;
  const onlyMissing = body.onlyMissing === true;
  const stepId = textOf(body._stepId) || undefined;
  startPageBatch({ paths, keywordsOverride, onlyMissing, stepId }, setupSse(ctx));
});

aiRoutes.get('/api/ai/batch/status', (ctx) => {
  const withoutBatch: BatchStatus = activeRecognize
    ? { running: true, totalFiles: 1, completedFiles: 0, currentFile: activeRecognize }
    : { running: false };
  ctx.body = runningBatchStatus() ?? withoutBatch;
});

aiRoutes.get('/api/ai/batch/events', (ctx) => followBatch(setupSse(ctx)));

aiRoutes.post('/api/ai/batch/stop', (ctx) => {
  if (!stopBatch('[route /api/ai/batch/stop] stopping')) return plainError(ctx, 404, 'No running batch.');
  ctx.body = { success: true };
});

aiRoutes.post('/api/ai/preflight', async (ctx) => {
  try {
    const { preflightAi } = await import('../../ai/batch/readiness/preflight');
    ctx.body = await preflightAi();
  } catch (error) {
    debugError('ai', `[route /api/ai/preflight] error: ${errorText(error)}`);
    ctx.body = { ok: false, code: 'start-timeout', detail: errorText(error) } satisfies PreflightResult;
  }
});

aiRoutes.post('/api/ai/chat', async (ctx) => {
  const body = bodyOf(ctx);
  const message = textOf(body.message);
  if (!message) return plainError(ctx, 400, "Missing 'message' in request body");
  try {
    const { chatWithAi } = await import('../../ai/recognition/chat');
    const history = Array.isArray(body.history) ? (body.history as ChatTurn[]) : [];
    ctx.body = { reply: await chatWithAi(message, textOf(body.imagePath) || undefined, history) };
  } catch (error) {
    plainError(ctx, 500, errorText(error));
  }
});

aiRoutes.get('/api/ai/test', async (ctx) => {
  ctx.body = await (await connectionTests()).testVisionConnection(ctx.query.verifyModel === '1');
});

aiRoutes.get('/api/ai/test-extract', async (ctx) => {
  ctx.body = await (await connectionTests()).testExtractConnection();
});
