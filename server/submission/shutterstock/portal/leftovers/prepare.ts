/* Between the arrival of a chunk's cards and its first submit: one card for each file, and no more than 50 keywords. */
import type { Page } from 'puppeteer-core';
import { sleep } from '../../../../lib/waits';
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import { readAwaitingList } from '../awaiting-read';
import { type BatchFiles, change, holdBack, namesWhere } from '../batch-files';
import type { OnStep } from '../batch-result';
import { log } from '../log';
import { mediaTypeOf } from '../media';
import { getOverLimitFilenames, type TrimScope, trimOverLimitKeywords } from '../metadata/trim-keywords';
import { removeLeftovers } from './finish';
import { classifyDuplicates, type DuplicateOptions } from './rules';
import { removeExtraCopies } from './stuck-cleanup';

const KEYWORD_INGESTION_MS = 5000;

export interface PrepareInput extends Omit<DuplicateOptions, 'serverOffsetMs'> {
  page: Page;
  /** Learns of each file whether it has arrived, and what holds it back. */
  files: BatchFiles;
  isVideo: boolean;
  reachedNames: readonly string[];
  onStep?: OnStep;
  signal?: AbortSignal;
}

interface SameNameScan {
  /** The list was read to its end. */
  available: boolean;
  /** By name, the record that is this upload's card. */
  ownRecordIds: Map<string, string>;
  serverOffsetMs: number | null;
}

export interface Prepared extends Pick<SameNameScan, 'ownRecordIds' | 'serverOffsetMs'> {
  /** Those that go on to the submit. */
  targets: string[];
  trimScope: TrimScope;
}

type PreparedBatch = { kind: 'aborted' } | { kind: 'all-over-limit' } | ({ kind: 'ready' } & Prepared);

/** Rejects when the trim does. */
export async function prepareBatch(input: PrepareInput): Promise<PreparedBatch> {
  const { page, files, isVideo, onStep, signal } = input;
  onStep?.('trim-keywords', 'Waiting 5s for Shutterstock keyword ingestion…');
  await sleep(KEYWORD_INGESTION_MS);
  const scan = signal?.aborted ? 'aborted' : await scanSameNameCards(input);
  if (scan === 'aborted') return { kind: 'aborted' };
  const inPlay = namesInPlay(files);

  const trimScope = trimScopeOf(input, inPlay, scan);
  const { trimmed } = await trimOverLimitKeywords(page, isVideo, onStep, trimScope);
  if (trimmed > 0) onStep?.('trim-keywords', `Trimmed ${trimmed} files to ≤50 keywords`);
  if (signal?.aborted) return { kind: 'aborted' };

  const stillOver = await getOverLimitFilenames(page, isVideo, trimScope);
  const overKeys = new Set(stillOver.map(shutterstockNameKey));
  const dropped = inPlay.filter((name) => overKeys.has(shutterstockNameKey(name)));
  holdBack(files, dropped, { kind: 'over-keyword-cap' });
  if (dropped.length > 0) {
    log(`keyword filter: excluded ${dropped.length} files still over 50 keywords`);
    onStep?.('trim-keywords', `Excluded ${dropped.length} files with >50 keywords`);
  }

  const targets = namesInPlay(files);
  if (targets.length > 0 || dropped.length === 0) {
    const { ownRecordIds, serverOffsetMs } = scan;
    return { kind: 'ready', targets, ownRecordIds, trimScope, serverOffsetMs };
  }
  onStep?.('trim-keywords', 'All files have >50 keywords — nothing to submit');
  if (!input.dryRun) await removeLeftovers(input, files);
  return { kind: 'all-over-limit' };
}

function namesInPlay(files: BatchFiles): string[] {
  return namesWhere(files, ({ reason }) => !reason);
}

/** Holds back a name that another card has too, and reduces a file that landed twice to one card. */
async function scanSameNameCards(input: PrepareInput): Promise<SameNameScan | 'aborted'> {
  const { page, isVideo, files, signal } = input;
  const tell = (line: string) => input.onStep?.('dedupe', line);
  const { complete, records, reason, serverOffsetMs } = await readAwaitingList(page, mediaTypeOf(isVideo));
  if (!complete) {
    log(`same-name check after the upload: list incomplete (${reason}) — continuing`);
    tell(`Could not fully read Shutterstock's list after the upload (${reason}) — continuing`);
  }
  // Without the portal's clock no card is proven ours, and so none is deleted on a part of the list.
  const verdict = classifyDuplicates([...files.keys()], records, {
    ...input,
    serverOffsetMs: complete ? serverOffsetMs : null,
  });
  for (const name of verdict.seen) change(files, name, { wasSeen: true });
  holdBack(files, verdict.keptOut, { kind: 'same-name-on-portal' });
  const ownRecordIds = new Map(verdict.inPlay);

  for (const { name, recordIds } of verdict.keepOne) {
    if (signal?.aborted) return 'aborted';
    const { deletedIds, remainingId } = await removeExtraCopies(page, name, isVideo, input);
    if (remainingId !== null && recordIds.includes(remainingId)) {
      ownRecordIds.set(name, remainingId);
      tell(`${name} landed twice: kept record ${remainingId}, removed ${deletedIds.join(', ')}`);
    } else {
      holdBack(files, [name], { kind: 'same-name-on-portal' });
      const removed = deletedIds.length > 0 ? ` (removed ${deletedIds.join(', ')})` : '';
      tell(`${name} landed twice and could not be reduced to one card${removed} — held back`);
    }
  }
  for (const name of verdict.keptOut) {
    tell(`${name}: Shutterstock holds another card with this name — held back, nothing deleted`);
  }
  for (const name of verdict.unproven) {
    tell(
      `${name}: the card Shutterstock lists with this name is not provably this upload's card (the pre-upload check could not be made) — continuing`,
    );
  }
  if (signal?.aborted) return 'aborted';
  return { available: complete, ownRecordIds, serverOffsetMs };
}

/** After a scan of only a part of the list, each trim finds the chunk's records in its own read. */
function trimScopeOf(input: PrepareInput, inPlay: readonly string[], scan: SameNameScan): TrimScope {
  if (scan.available) return { recordIds: new Set(scan.ownRecordIds.values()) };
  const options = { ...input, serverOffsetMs: null };
  return { recordIds: (records) => new Set(classifyDuplicates(inPlay, records, options).inPlay.values()) };
}
