/* After the submit: say why files did not go, take their cards away, and note what the batch has proved. */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import type { BatchSubmitResult, Exclusion, OnStep, RemovalReport } from '../batch-result';
import { log } from '../log';
import { type CsvRowMap, mediaTypeOf } from '../media';
import { type AcceptedCopyInput, acceptedCopiesOf } from './accepted';
import { type RemovalPlan, removalPlan, settledNames, without } from './rules';
import { deleteStuckFiles } from './stuck-cleanup';
import { type ExplainInput, explainUnsent } from './unsent-explain';

type Names = readonly string[];

interface OnPortal {
  page: Page;
  isVideo: boolean;
  acceptedIds: ReadonlySet<string>;
  onStep?: OnStep;
  signal?: AbortSignal;
}

export interface FinishInput extends OnPortal {
  /** As handed to the upload, before any was held back. */
  handed: Names;
  /** Those in play after the preparation. */
  targets: Names;
  droppedForKeywords: Names;
  /** Name keys. */
  excludedForKeywords: ReadonlySet<string>;
  keptOut: ReadonlySet<string>;
  uncheckedNames: Names;
  /** Those with a media id. */
  resolved: Names;
  /** They left the awaiting list at a click, so the portal has them, with or without a media id. */
  fillSubmitted: Names;
  /** Submit was clicked for them, and nothing tells what came of it. */
  unanswered?: Names;
  attemptedKeys: ReadonlySet<string>;
  metadataExcluded: readonly Exclusion[];
  verificationFailed: boolean;
  csvRowMap: CsvRowMap;
  accepted: AcceptedCopyInput;
}

/** Only with Auto Submit on. Reads `resolutionIncomplete` and `limitedNames` of the result, and fills it in. */
export async function finishBatch(input: FinishInput, result: BatchSubmitResult): Promise<void> {
  const { handed, targets, droppedForKeywords, keptOut, uncheckedNames, resolved, metadataExcluded } = input;
  const maybeTaken = [...resolved, ...input.fillSubmitted, ...(input.unanswered ?? [])];
  const withheldKeys = new Set(metadataExcluded.map(({ name }) => shutterstockNameKey(name)));
  const droppedLater = targets.filter((name) => input.excludedForKeywords.has(shutterstockNameKey(name)));
  const neverRendered = without(targets, keptOut, droppedLater, result.limitedNames).filter((name) => {
    const key = shutterstockNameKey(name);
    return !input.attemptedKeys.has(key) && !withheldKeys.has(key);
  });
  if (neverRendered.length > 0) {
    log(`${neverRendered.length} target(s) never appeared on the portal in time — included in the cleanup`);
  }
  if (input.verificationFailed) {
    log(
      'cleanup proceeding despite a verification pass that could not be performed — the awaiting list decides what was removed',
    );
  }

  const overCap = [...droppedForKeywords, ...without(droppedLater, maybeTaken, result.limitedNames)];
  const explain = async (
    about: Pick<ExplainInput, 'unsent' | 'droppedForKeywords'> & Partial<ExplainInput>,
  ) => {
    const { page, isVideo, csvRowMap: localMetadata, signal } = input;
    const known = { page, mediaType: mediaTypeOf(isVideo), metadataExcluded, neverRendered, localMetadata };
    try {
      result.unsentReasons = await explainUnsent({ ...known, signal, log, ...about });
    } catch (error) {
      log(`unsent-reason lookup failed (non-fatal): ${errorText(error)}`);
    }
  };
  if (result.resolutionIncomplete) {
    log(
      'skipping the unsent-reason lookup — resolution was incomplete, so its own portal read cannot be trusted either',
    );
  } else {
    const unsent = without(targets, maybeTaken, result.limitedNames);
    await explain({ unsent, droppedForKeywords: overCap, sameName: [...keptOut] });
  }

  // Files held for the quota go too: they are uploaded again in a later week.
  const plan = removalPlan({
    targets,
    droppedForKeywords,
    confirmed: maybeTaken,
    keptOut,
    uncheckedNames,
    dryRun: false,
    aborted: input.signal?.aborted ?? false,
  });
  if (plan.remove.length + plan.uncheckedLeft.length === 0) log('nothing to remove from the portal');
  const report = await removeLeftovers({
    ...input,
    plan,
    acceptedIds: new Set([...input.acceptedIds, ...[...input.accepted.captured.values()].flat()]),
    cleanChecked: without(handed, uncheckedNames, keptOut),
  });

  // Without an outcome, only a card that was there to be deleted is known not to have gone.
  if (result.resolutionIncomplete && report.removed.length > 0) {
    await explain({
      unsent: without(report.removed, result.limitedNames),
      droppedForKeywords: overCap.filter((name) => report.removed.includes(name)),
      portalLookup: false,
    });
  }
  recordRemoval(result, report, resolved);
  result.acceptedCopies = acceptedCopiesOf(input.accepted);
  result.sameNameExcluded = handed.filter((name) => keptOut.has(name));
}

/** Never throws. */
export async function removeLeftovers(
  input: OnPortal & { plan: RemovalPlan; cleanChecked: Names },
): Promise<RemovalReport> {
  const { page, isVideo, onStep, plan } = input;
  const { remove, uncheckedLeft } = plan;
  if (uncheckedLeft.length > 0) {
    const line = `Left on the portal, never deleted — the same-name check before upload could not be made: ${uncheckedLeft.join(', ')}. Submit or delete them on Shutterstock.`;
    log(line);
    onStep?.('delete-stuck', line);
  }
  if (remove.length === 0) return { removed: [], leftOnPortal: uncheckedLeft, confirmed: true };

  log(`${remove.length} file(s) not submitted — removing them from the portal: [${remove.join(', ')}]`);
  const { removed, leftOnPortal, confirmed } = await deleteStuckFiles(page, remove, isVideo, onStep, input);
  const doubt = confirmed ? '' : ' (removal not confirmed)';
  log(`clean-up: ${removed.length} removed, ${leftOnPortal.length} left on the portal${doubt}`);
  return { removed, leftOnPortal: [...leftOnPortal, ...uncheckedLeft], confirmed };
}

export function recordRemoval(result: BatchSubmitResult, report: RemovalReport, resolved: Names): void {
  result.removedFromPortal = report.removed;
  result.leftOnPortal = report.leftOnPortal;
  result.deletedCount = report.removed.length;
  result.settledNames = settledNames(resolved, report.removed, report.confirmed);
}
