/* A submit is taken all or nothing, so one file without a category would keep the others out. */
import type { Page } from 'puppeteer-core';
import { errorText } from '../../../../lib/error-text';
import { sleep } from '../../../../lib/waits';
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import { fetchIngestedMedia, LIST_LAG_MS } from '../awaiting-read';
import type { Exclusion } from '../batch-result';
import { type CsvRow, type CsvRowMap, mediaTypeOf, type PortalMediaRecord } from '../media';
import { resolveCategoryIds } from './category-ids';
import { confirmRepairs, reasonFor } from './confirm';
import { type Correction, changedMarks, correctionOf } from './corrections';
import {
  classifyTargets,
  findLostMarks,
  type MatchScope,
  readCategoryNames,
  recordMatcher,
  type Verdict,
} from './verdict';
import { buildRepairUpdate, bulkUpdateMetadata, type RepairUpdate } from './write';

const LOGGED_RECORD_LENGTH = 1500;

interface RepairInput extends MatchScope {
  page: Page;
  targets: readonly string[];
  isVideo: boolean;
  /** What the files are to carry. */
  csvRows: CsvRowMap;
  /** What the CSV said of them, if it has arrived. */
  toldRows?: CsvRowMap;
  log(line: string): void;
  onStep?(message: string): void;
}

/** A file in none of the lists needs nothing. */
interface RepairResult {
  repaired: string[];
  excluded: Exclusion[];
  /** Two records share the name, and nothing was written. Absent when there is none. */
  sameName?: string[];
}

/** By file name. */
type Updates = Map<string, RepairUpdate>;

/** Writes what the portal lacks, and looks whether it took. Never rejects: a check that cannot run holds nothing back. */
export async function verifyAndRepairMetadata(input: RepairInput): Promise<RepairResult> {
  const { page, targets, isVideo, log } = input;
  if (targets.length === 0) return { repaired: [], excluded: [] };
  let records: PortalMediaRecord[];
  try {
    records = await fetchIngestedMedia(page, mediaTypeOf(isVideo));
  } catch (error) {
    log(`metadata preflight skipped — media list unavailable: ${errorText(error)}`);
    return { repaired: [], excluded: findChanges(input, []).excluded };
  }
  // So that a field which the portal adds shows in the log.
  if (records[0])
    log(`metadata preflight: portal record fields = [${Object.keys(records[0]).sort().join(', ')}]`);

  const { corrections, excluded: changed } = findChanges(input, records);
  const unchanged = targets.filter((target) => !changed.some(({ name }) => name === target));
  const verdicts = classifyTargets({ ...input, targets: unchanged, records });
  const shared = verdicts.filter(({ sameName }) => sameName).map(({ name }) => name);
  const toRepair = verdicts.filter(({ name, ok, repairable }) => repairable || (ok && corrections.has(name)));
  const hopeless = verdicts.filter(({ ok, repairable, sameName }) => !ok && !repairable && !sameName);
  log(
    `metadata preflight: ${targets.length} target(s) checked, ${toRepair.length} to repair, ${hopeless.length} unrepairable` +
      (shared.length > 0 ? `, ${shared.length} sharing a name with another card (nothing written)` : ''),
  );

  const planned = planRepairs(input, toRepair, records, corrections);
  const sent = await write(input, planned.updates);
  const checked = await confirm(input, sent.written, corrections);
  const sameName = [...shared, ...checked.sameName];
  const excluded = [
    ...changed,
    ...hopeless.map(({ name, reason }) => ({ name, reason })),
    ...planned.excluded,
    ...sent.excluded,
    ...checked.excluded,
  ];
  const heldBack = new Set([...sameName, ...excluded.map(({ name }) => name)]);
  const whole = targets.filter((name) => !heldBack.has(name));
  return {
    repaired: checked.confirmed,
    excluded: [...excluded, ...findUnmarked(input, whole, records)],
    ...(sameName.length > 0 && { sameName }),
  };
}

/** They are left to their user: sent again, they would most likely arrive in the same way. */
function findUnmarked(
  input: RepairInput,
  names: readonly string[],
  records: readonly PortalMediaRecord[],
): Exclusion[] {
  const match = recordMatcher(records, input);
  return names.flatMap((name) => {
    const [card, row] = [match(name), input.csvRows.get(shutterstockNameKey(name))];
    const marks = typeof card === 'object' && row ? findLostMarks(card, row) : [];
    const reason = `Shutterstock did not mark it as ${marks.join(' and ')}. Set that there and submit it.`;
    return marks.length > 0 ? { name, reason, isForUser: true } : [];
  });
}

/** What was changed after the CSV had left. */
function findChanges(input: RepairInput, records: readonly PortalMediaRecord[]) {
  const { targets, isVideo, csvRows, toldRows } = input;
  const corrections = new Map<string, Correction>();
  const excluded: Exclusion[] = [];
  const match = recordMatcher(records, input);
  for (const name of targets) {
    const [record, key] = [match(name), shutterstockNameKey(name)];
    const [told, row] = [toldRows?.get(key), csvRows.get(key)];
    if (!told || !row || record === 'same-name') continue;
    const marks = changedMarks(told, row).join(' and ');
    const correction = record && correctionOf(record, told, row, isVideo);
    if (marks) excluded.push({ name, reason: `${marks} was changed after the upload` });
    else if (correction) corrections.set(name, correction);
  }
  return { corrections, excluded };
}

function planRepairs(
  input: RepairInput,
  toRepair: readonly Verdict[],
  records: readonly PortalMediaRecord[],
  corrections: ReadonlyMap<string, Correction>,
) {
  const updates: Updates = new Map();
  const excluded: Exclusion[] = [];
  const match = recordMatcher(records, input);
  if (toRepair[0]) {
    input.onStep?.(`Repairing metadata for ${toRepair.length} file(s) on the portal…`);
    const first = JSON.stringify(match(toRepair[0].name));
    input.log(`metadata preflight: first needs-repair record = ${first.slice(0, LOGGED_RECORD_LENGTH)}`);
  }
  for (const { name, reason } of toRepair) {
    const { card: record, row } = corrections.get(name) ?? {
      card: match(name),
      row: input.csvRows.get(shutterstockNameKey(name)),
    };
    if (typeof record !== 'object' || !row) {
      excluded.push({ name, reason });
      continue;
    }
    const categories = chooseCategories(input, name, record, row);
    if ('reason' in categories) excluded.push({ name, reason: categories.reason });
    else updates.set(name, buildRepairUpdate(record, row, categories.ids));
  }
  return { updates, excluded };
}

/** The write replaces the categories too, so those that the portal holds must all be written back. */
function chooseCategories(
  { isVideo, log }: RepairInput,
  name: string,
  record: PortalMediaRecord,
  row: CsvRow,
): { ids: string[] } | { reason: string } {
  const held = readCategoryNames(record.categories) ?? [];
  const { ids, unresolved } = resolveCategoryIds(held.length > 0 ? held : row.categories, isVideo);
  if (unresolved.length === 0) return { ids };
  if (held.length > 0) {
    if (held.every((value) => /^\d+$/.test(value))) return { ids: held };
    return { reason: `the portal's existing categories could not be preserved (${held.join(', ')})` };
  }
  const [type, unknown] = [mediaTypeOf(isVideo), unresolved.join(', ')];
  if (ids.length === 0) return { reason: `CSV categories not in the ${type} table: ${unknown}` };
  log(`category "${unknown}" not in the ${type} table for ${name} — repairing with the rest`);
  return { ids };
}

async function write({ page, log }: RepairInput, updates: Updates) {
  const all = [...updates.values()];
  const refused = await bulkUpdateMetadata(page, all, log).catch((error: unknown) => {
    log(`metadata repair failed: ${errorText(error)}`);
    // Nobody can tell what has landed.
    return new Set(all.map(({ id }) => id));
  });
  const written: Updates = new Map();
  const excluded: Exclusion[] = [];
  for (const [name, update] of updates) {
    if (!refused.has(update.id)) written.set(name, update);
    else
      excluded.push({
        name,
        reason: reasonFor('the portal rejected the metadata repair', update.attachReleaseIds),
      });
  }
  return { written, excluded };
}

async function confirm(
  input: RepairInput,
  written: Updates,
  corrections: ReadonlyMap<string, Correction>,
): Promise<ReturnType<typeof confirmRepairs>> {
  const { page, isVideo, csvRows, acceptedIds, ownRecordIds, log } = input;
  const unchecked = { confirmed: [...written.keys()], excluded: [], sameName: [] };
  if (written.size === 0) return unchecked;
  const look = async () => {
    const after = await fetchIngestedMedia(page, mediaTypeOf(isVideo)).catch(() => null);
    return (
      after && confirmRepairs({ written, after, csvRows, isVideo, corrections, acceptedIds, ownRecordIds })
    );
  };
  let checked = await look();
  if (checked && checked.excluded.length > 0) {
    await sleep(LIST_LAG_MS);
    checked = (await look()) ?? checked;
  }
  if (!checked) {
    log('metadata repair could not be confirmed — re-read failed; proceeding with the attempt');
    return unchecked;
  }
  log(`metadata repair: ${checked.confirmed.length}/${written.size} confirmed on re-read`);
  return checked;
}
