import { basename } from 'node:path';
import type {
  DepositBatchResult,
  DepositphotosSummary,
} from '../../../../../common/agencies/deliveries/depositphotos';
import { errorText } from '../../../../lib/error-text';
import { sleep } from '../../../../lib/waits';
import { countOf, type Emit } from '../../../core/run-voice';
import { writeRunCsv } from '../../../core/untracked/files';
import { emitStageCode } from '../../../core/untracked/voice';
import { safeCsvBase, timestampedCsvName } from '../../../csv/csv-file-names';
import { buildCsvBody, yesOrNo } from '../../../csv/csv-primitives';
import { type DepositphotosCsvRow, generateDepositphotosCsv } from '../../../csv/formats/depositphotos';
import { emitProgress } from '../../events';
import { log } from '../../log';
import { mediaTypesOf } from '../../media-type';
import { applyDepositCsv } from '../../portal/batch-import';
import { DepositphotosLoggedOutError } from '../../portal/page-portal';
import type { Website } from '../../portal/session-holder';
import { idToNameOf, readUnfinished, type UnfinishedIndex } from '../../portal/unfinished';
import {
  classifyCandidates,
  type DescriptionRow,
  describeFlagsChange,
  type FlagsUpdate,
  isAsBefore,
  type SentItem,
  verifyApplied,
  verifyFlags,
} from './compare';

const LOOK_AGAIN_MS = 10_000;
const MOST_LOOKS = 4;

/** Without a description column, a row is taken for an item that has a description. */
const DEPOSITPHOTOS_FLAGS_HEADER = 'Filename,Editorial';

interface MetadataPhase {
  folder: string;
  /** The files that have arrived and have a description. */
  names: readonly string[];
  index: UnfinishedIndex;
  rows: ReadonlyMap<string, DepositphotosCsvRow>;
  website: Website;
  emit: Emit;
  signal: AbortSignal;
  summary: DepositphotosSummary;
}

/** At most two Batch imports, which are then read back. Only what reads back as it was sent counts as applied. */
export async function runMetadataPhase(phase: MetadataPhase): Promise<void> {
  const { summary, signal } = phase;
  const { rows, flags } = classify(phase);
  if (rows.length + flags.length === 0) return log().info('nothing to describe — no Batch import request');

  const described = rows.length > 0 ? await applyDescriptions(phase, rows) : undefined;
  const isUsable = !described || mayHaveApplied(described) || described.status === 'rejected';
  const flagged =
    flags.length > 0 && isUsable && !signal.aborted ? await applyFlags(phase, flags) : undefined;
  const sentRows = mayHaveApplied(described) ? rows : [];
  const sentFlags = mayHaveApplied(flagged) ? flags : [];
  const items = [
    ...sentRows.map(({ row }) => ({ name: row.filename, editorial: row.editorial })),
    ...sentFlags,
  ];
  const index = items.length > 0 ? await readBack(phase, items) : undefined;

  for (const sent of sentRows)
    summary[verifyApplied(sent, index) ? 'applied' : 'mismatched'].push(sent.row.filename);
  if (sentRows.length > 0) {
    log().info(`read-back: ${summary.applied.length} checked, ${summary.mismatched.length} differ`);
  }
  recordFlags(summary, flags, sentFlags.length > 0 ? index : undefined);
  if (sentFlags.length > 0) {
    const notSet = summary.flagsNotSet.length;
    log().info(`read-back of Editorial: ${flags.length - notSet} confirmed, ${notSet} not set`);
  }
}

function recordFlags(
  summary: DepositphotosSummary,
  updates: readonly FlagsUpdate[],
  readBack?: UnfinishedIndex,
): void {
  for (const update of updates) {
    if (!verifyFlags(update, readBack)) summary.flagsNotSet.push(update.name);
    else if (update.textMatches) summary.alreadyMatching.push(update.name);
  }
}

function generateDepositphotosFlagsCsv(updates: readonly FlagsUpdate[]): string {
  const cells = updates.map(({ name, editorial }) => [name, yesOrNo(editorial)]);
  return buildCsvBody(DEPOSITPHOTOS_FLAGS_HEADER, cells);
}

function classify({ names, index, rows, summary }: MetadataPhase) {
  const sorted = classifyCandidates(names, index, rows, summary.sent);
  summary.sameNameTwice = sorted.sameNameTwice;
  summary.alreadyMatching = sorted.alreadyMatching;
  summary.alreadyDifferent = sorted.alreadyDifferent.map(({ name }) => name);
  summary.keywordOverflow = sorted.keywordOverflow;
  summary.notFound = summary.notFound.concat(sorted.notFound);
  for (const { name, detail } of sorted.alreadyDifferent) {
    log().info(`${name} already has different text on Depositphotos — ${detail}`);
  }
  for (const update of sorted.flags) {
    log().info(
      `${update.name} already has a description on Depositphotos — setting only Editorial, its text untouched: ${describeFlagsChange(update)}`,
    );
  }
  return sorted;
}

function mayHaveApplied(result?: DepositBatchResult): boolean {
  return result?.status === 'applied' || result?.status === 'unconfirmed';
}

/** Nothing when the CSV could not be saved. */
async function applyDescriptions(phase: MetadataPhase, rows: readonly DescriptionRow[]) {
  const { emit, summary } = phase;
  const count = rows.length;
  const building = `Building the Depositphotos CSV for ${countOf(count)}…`;
  emitStageCode(emit, 'csv-generation', 'building', building, { count });
  let csvText: string;
  let localPath: string;
  try {
    csvText = generateDepositphotosCsv(rows.map(({ row }) => row));
    localPath = await writeRunCsv('depositphotos', phase.folder, 'deposit', csvText);
  } catch (error) {
    summary.csvError = errorText(error);
    log().error(`the CSV could not be built or saved: ${summary.csvError}`);
    return undefined;
  }
  log().info(`CSV saved: ${localPath} (${count} rows)`);

  const message = `Applying descriptions and keywords to ${countOf(count)} through Depositphotos' Batch import…`;
  emitProgress(emit, { code: 'applying', message, params: { count } });
  const result = await runImport(phase, 'Batch import', {
    csvText,
    csvName: basename(localPath),
    rows: count,
  });
  const { status, problems, moreProblems, stale } = result;
  summary.csv = { localPath, rows: count, status, problems, moreProblems };
  summary.staleBatch = stale;
  return result;
}

async function applyFlags(phase: MetadataPhase, updates: readonly FlagsUpdate[]) {
  const { emit, summary } = phase;
  const count = updates.length;
  const message = `Setting Editorial on ${countOf(count)} through Depositphotos' Batch import…`;
  emitProgress(emit, { code: 'applyingFlags', message, params: { count } });
  const result = await runImport(phase, 'Batch import (Editorial only)', {
    csvText: generateDepositphotosFlagsCsv(updates),
    csvName: timestampedCsvName(safeCsvBase(phase.folder), 'deposit_flags'),
    rows: count,
  });
  // After a description batch, a leftover is that batch's own.
  if (!summary.csv) summary.staleBatch = result.stale;
  return result;
}

async function runImport(
  { website: { portal, relogin }, index, signal }: MetadataPhase,
  label: string,
  csv: { csvText: string; csvName: string; rows: number },
): Promise<DepositBatchResult> {
  const result = await applyDepositCsv(portal, { ...csv, idToName: idToNameOf(index), relogin, signal });
  log().info(`${label}: ${result.status}${result.error ? ` — ${result.error}` : ''}`);
  return result;
}

/** Also after a stop: what may have been applied is always checked. The list may show it some seconds late. */
async function readBack({ website, emit, signal }: MetadataPhase, sent: readonly SentItem[]) {
  const names = sent.map(({ name }) => name);
  const count = names.length;
  emitProgress(emit, {
    code: 'verifying',
    message: `Checking ${countOf(count)} on Depositphotos…`,
    params: { count },
  });
  const read = () => readUnfinished(website.portal, mediaTypesOf(names));
  let latest: UnfinishedIndex | undefined;
  try {
    for (let look = 1; ; look++) {
      const index = await read().catch(async (error: unknown) => {
        if (error instanceof DepositphotosLoggedOutError && !signal.aborted && (await website.relogin()))
          return read();
        throw error;
      });
      latest = index;
      if (look === MOST_LOOKS || !sent.some((item) => isAsBefore(item, index))) return latest;
      if ((await sleep(LOOK_AGAIN_MS, signal)) === 'stopped') return latest;
    }
  } catch (error) {
    const fate = latest ? 'the one before it counts' : 'every applied file is reported for checking';
    log().warn(`read-back failed: ${errorText(error)} — ${fate}`);
    return latest;
  }
}
