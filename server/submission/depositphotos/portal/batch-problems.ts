import type {
  DepositBatchProblem,
  DepositBatchResult,
} from '../../../../common/agencies/deliveries/depositphotos';
import { isRecord, parseJson } from '../../../../common/json';
import { log } from '../log';
import { assertLoggedIn, DepositphotosReadError, type Portal } from './page-portal';

const DEPOSITPHOTOS_PROBLEM_REASONS = new Map([
  ['e_bi_item_not_found', 'itemNotFound'],
  ['e_bi_existing_value', 'existingValue'],
  ['e_bi_too_many_keywords', 'tooManyKeywords'],
]);

const KINDS = ['conflicted', 'invalid'] as const;

type Kind = (typeof KINDS)[number];
type Entry = Record<string, unknown>;

/** Names the rows that a parse refused, as far as the first page of each kind goes, and counts the others. */
export async function readProblems(
  portal: Portal,
  counts: Record<Kind, number>,
  idToName: ReadonlyMap<string, string>,
): Promise<Pick<DepositBatchResult, 'problems' | 'moreProblems'>> {
  const problems: DepositBatchProblem[] = [];
  let moreProblems = 0;
  for (const kind of KINDS) {
    const entries = await readEntries(portal, kind);
    problems.push(...entries.flatMap((entry) => problemsOf(kind, entry, idToName)));
    moreProblems += Math.max(0, counts[kind] - entries.length);
  }
  const named = problems.map(({ name, reason }) => `${name} (${reason})`).join(', ');
  log().warn(`Batch import refused: ${counts.conflicted} conflicted, ${counts.invalid} invalid — ${named}`);
  return { problems, moreProblems };
}

async function readEntries(portal: Portal, kind: Kind): Promise<Entry[]> {
  try {
    const path = `/batch/items/${kind}?ajax=true`;
    const response = await portal({ method: 'GET', path });
    assertLoggedIn(response, path);
    return parseItemsPage(response.text);
  } catch (error) {
    if (!(error instanceof DepositphotosReadError)) throw error;
    log().warn(`Batch import: ${kind} rows could not be read — ${error.message}`);
    return [];
  }
}

/** The answer has three parts: a pager, the list, and markup. */
function parseItemsPage(text: string): Entry[] {
  const [, list] = text.split('%%%%');
  if (list === undefined) throw new DepositphotosReadError('Batch import items: no item list in the answer');
  const entries = parseJson(list);
  if (entries === undefined)
    throw new DepositphotosReadError('Batch import items: the item list is not JSON');
  if (!Array.isArray(entries))
    throw new DepositphotosReadError('Batch import items: the item list is not an array');
  return entries.filter(isRecord);
}

function problemsOf(kind: Kind, entry: Entry, idToName: ReadonlyMap<string, string>): DepositBatchProblem[] {
  const id = String(entry.id_deposit_item ?? '');
  const name = idToName.get(id) ?? `item ${id}`;
  if (kind === 'invalid') {
    const given = typeof entry.filename_orig === 'string' && entry.filename_orig;
    return [{ name: given || name, reason: problemReason(entry.fatal_error) }];
  }
  const codes = Object.values(entry)
    .flatMap((member): unknown[] => (isRecord(member) && Array.isArray(member.errors) ? member.errors : []))
    .filter((code) => typeof code === 'string');
  return [...new Set(codes.length > 0 ? codes : [''])].map((code) => ({ name, reason: problemReason(code) }));
}

function problemReason(code: unknown): string {
  return typeof code === 'string' && code ? (DEPOSITPHOTOS_PROBLEM_REASONS.get(code) ?? code) : 'unknown';
}
