/* The submit of one delivered chunk: by the portal's requests where it may, through its page for what is left. */
import { acceptedIds } from '../../core/same-name/portal-session-memory';
import { type BatchInfo, buildAdobeApiFiles, buildAdobeBatchInfo } from '../portal/batch-info';
import { type BatchSubmitResult, emptyBatchResult } from '../portal/batch-result';
import { submitOnPage } from '../portal/page/submit-on-page';
import { cleanupFailedTiles } from '../portal/page/tiles';
import type { AdobeReadinessOutcome } from '../portal/requests/readiness';
import { runAdobeApiBatch } from './by-request/api-batch';
import type { ChunkLedger } from './chunk-ledger';
import { type AdobeRun, type Chunk, log } from './context';
import type { Delivery } from './delivery';
import type { PreparedChunk } from './same-name-check';

interface Submit {
  chunk: Chunk & PreparedChunk & Delivery;
  batch: BatchInfo;
  /** Only for a chunk that takes the request path. */
  readiness?: AdobeReadinessOutcome;
  ledger: ChunkLedger;
}

export async function adobeSubmitBatch(run: AdobeRun, submit: Submit): Promise<BatchSubmitResult> {
  const { session, dryRun, signal, emit, onStep } = run;
  const { chunk, batch, readiness } = submit;
  const { shared, sent, onListed, onShared, onSending, onSubmitted, onFailed, onRefused } = submit.ledger;
  const onPage = (described: BatchInfo, tellFailed = onFailed) =>
    submitOnPage({
      page: session.page,
      batch: described,
      dryRun,
      signal,
      emit,
      onStep,
      onListed,
      onShared,
      onSending,
      onSubmitted,
      onFailed: tellFailed,
      cleanChecked: chunk.cleanNames,
      sentAgain: chunk.sentAgain,
      sentBefore: sent,
      acceptedIds: acceptedIds('adobe'),
    });
  // The save of the request path is a real write, and has no rehearsal.
  if (!readiness || dryRun) return onPage(batch);

  const answer = await runAdobeApiBatch({
    exec: chunk.exec,
    files: buildAdobeApiFiles(chunk.metas),
    batch,
    readiness,
    signal,
    onStep,
    onListed,
    onShared,
    onSending,
    onSubmitted,
    onFailed,
    sentAgain: chunk.sentAgain,
    cleanCheckedNames: chunk.cleanNames,
    acceptedIds: acceptedIds('adobe'),
    cleanupTiles: (targets) => cleanupFailedTiles(session.page, targets, { dryRun, signal, onStep }),
  });
  if (answer.kind === 'handled') return answer.result;

  log(`${chunk.label}: page-driven path — ${answer.reason}`);
  const left = chunk.metas.filter(({ file }) => !answer.result.fileIdMap.has(file) && !shared.has(file));
  const rest = buildAdobeBatchInfo(left, { contentType: chunk.contentType, byCsv: true, onRefused });
  if (!rest) log(`${chunk.label}: every file refused before the CSV — nothing to submit`);
  // The page shows only that a file did not go.
  const explained = (names: string[], reason: string) => onFailed(names, `${reason} (${answer.reason})`);
  return joined(
    answer.result,
    rest ? await onPage(rest, explained) : { ...emptyBatchResult(), success: true },
  );
}

function joined(byRequest: BatchSubmitResult, onPage: BatchSubmitResult): BatchSubmitResult {
  return {
    ...onPage,
    imagesSubmitted: byRequest.imagesSubmitted + onPage.imagesSubmitted,
    fileIdMap: new Map([...byRequest.fileIdMap, ...onPage.fileIdMap]),
    settledNames: [...(byRequest.settledNames ?? []), ...(onPage.settledNames ?? [])],
  };
}
