import Router from '@koa/router';
import type { Context } from 'koa';
import type {
  DeleteModelsAnswer,
  LlamacppModel,
  LlamacppModelsAnswer,
  LlamacppStatus,
  ModelDownloadResult,
  ProvisionFailure,
  ProvisionFrame,
  ProvisionResult,
} from '../../../common/ai/llamacpp';
import { isBatchActive } from '../../ai/core/batch-state';
import {
  allEntryStatus,
  CATALOGUE,
  type CatalogueEntry,
  DEFAULT_ENTRY_ID,
  entryById,
  entryStatus,
  isVisionCapable,
  modelsDir,
  requiredBytes,
} from '../../ai/llamacpp/catalogue';
import type { ReportProgress } from '../../ai/llamacpp/install';
import { hasBuildFor } from '../../ai/llamacpp/install/asset-ladder';
import { LlamacppProvisionError } from '../../ai/llamacpp/install/provision-error';
import { assertPresetSafePath, PresetPathError } from '../../ai/llamacpp/preset';
import { stopOurSpawnedLlamacpp } from '../../ai/llamacpp/router';
import { readRuntimeState } from '../../ai/llamacpp/runtime';
import { errorText } from '../../lib/error-text';
import { apiError } from '../../lib/http/api-error';
import { clientSignal } from '../../lib/http/client-signal';
import { bodyOf } from '../../lib/http/request-body';
import { setupSse } from '../../lib/http/sse-channel';
import { getLogger } from '../../lib/logger/registry';

const installer = () => import('../../ai/llamacpp/install');

export const llamacppRoutes = new Router();

llamacppRoutes.get('/api/ai/llamacpp/status', (ctx) => {
  const { installed, tag, backend, asset, totalVramMiB, freeVramMiB } = readRuntimeState();
  const defaultEntry = entryById(DEFAULT_ENTRY_ID);
  ctx.body = {
    runtimeInstalled: installed,
    available: installed || hasBuildFor(process.platform, process.arch),
    tag,
    backend,
    selectedAsset: asset,
    totalVramMiB,
    freeVramMiB,
    installedEntries: allEntryStatus().flatMap((entry) => (entry.installed ? [entry.id] : [])),
    requiredBytes: defaultEntry ? requiredBytes(defaultEntry) : 0,
  } satisfies LlamacppStatus;
});

llamacppRoutes.get('/api/ai/llamacpp/models', (ctx) => {
  ctx.body = { models: CATALOGUE.map(modelOf) } satisfies LlamacppModelsAnswer;
});

llamacppRoutes.post('/api/ai/llamacpp/provision-runtime', (ctx) =>
  streamInstallation(ctx, 'provision-runtime', async (report, signal) =>
    (await installer()).provisionLlamacppRuntime(report, signal),
  ),
);

llamacppRoutes.post('/api/ai/llamacpp/download-model', (ctx) => {
  const { model } = bodyOf(ctx);
  const id = typeof model === 'string' ? model : DEFAULT_ENTRY_ID;
  const entry = entryById(id);
  if (!entry) return apiError(ctx, 400, 'unknown_model', `No catalogue entry named "${id}".`);
  return streamInstallation(ctx, 'download-model', async (report, signal) =>
    (await installer()).downloadLlamacppEntry(entry, report, signal),
  );
});

llamacppRoutes.post('/api/ai/llamacpp/delete-runtime', async (ctx) => {
  const { isBeingWritten, removeLlamacppRuntime } = await installer();
  if (refuseIfBatchActive(ctx)) return;
  if (isBeingWritten('runtime')) return refuseDuringDownload(ctx);
  const { asset } = readRuntimeState();
  await stopOurSpawnedLlamacpp();
  if (asset) await removeLlamacppRuntime(asset);
  ctx.body = { ok: true };
});

llamacppRoutes.post('/api/ai/llamacpp/delete-models', async (ctx) => {
  const { isBeingWritten, removeLlamacppModels } = await installer();
  if (refuseIfBatchActive(ctx)) return;
  if (isBeingWritten('models')) return refuseDuringDownload(ctx);
  // It holds a model's files open for minutes after the last question.
  await stopOurSpawnedLlamacpp();
  ctx.body = { ok: true, freedBytes: await removeLlamacppModels() } satisfies DeleteModelsAnswer;
});

function modelOf(entry: CatalogueEntry): LlamacppModel {
  const { id, vramMiB, ...state } = entryStatus(entry);
  const { label, contextLength } = entry;
  return { id, label, contextLength, vramMiB, vision: isVisionCapable(entry), ...state };
}

/** Answers with the progress and exactly one last frame. A client that leaves cancels the work. */
async function streamInstallation(
  ctx: Context,
  operation: string,
  install: (report: ReportProgress, signal: AbortSignal) => Promise<ProvisionResult | ModelDownloadResult>,
): Promise<void> {
  const signal = clientSignal(ctx);
  const stream = setupSse(ctx);
  const send: (frame: ProvisionFrame) => void = stream.send;
  try {
    // Before gigabytes are fetched for a router that could never start.
    assertPresetSafePath(modelsDir());
    const result = await install((progress) => send({ ...progress, done: false }), signal);
    send({ done: true, ...result });
  } catch (error) {
    getLogger('ai').error(`llamacpp ${operation} failed: ${errorText(error)}`);
    send({ done: true, reason: reasonOf(error), error: errorText(error) });
  }
  stream.end();
}

function reasonOf(error: unknown): ProvisionFailure['reason'] {
  return error instanceof LlamacppProvisionError || error instanceof PresetPathError
    ? error.reason
    : 'download';
}

/** Every remaining file of the batch would fail. */
function refuseIfBatchActive(ctx: Context): boolean {
  if (!isBatchActive()) return false;
  apiError(
    ctx,
    409,
    'batch_active',
    'An AI batch is running. Stop it before deleting the runtime or the models.',
  );
  return true;
}

function refuseDuringDownload(ctx: Context): void {
  apiError(ctx, 409, 'download_active', 'A download is running. Cancel it or let it finish before deleting.');
}
