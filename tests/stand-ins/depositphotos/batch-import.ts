/* The wizard that takes a CSV, checks it against the items and applies it. An account has one. */
import { parse } from 'csv-parse/sync';
import type { PortalVisit } from '../portal';
import { json, type PortalReply } from '../portal-replies';
import { fromScript, notFound, type Route, type Routes, uploadedFile } from './session';
import type { DepositphotosState, ParsedRow, Wizard } from './state';

/**
 * The order counts: the step route gives row counts only from `refused` upwards.
 */
const STEP = { idle: 1, parsing: 2, refused: 4, clean: 5, applying: 6, applied: 7 };
const FORMAT = { 'format[delimiter]': ',', 'format[enclosure]': '"', 'format[escape]': '"' };
const COLUMNS = ['Filename', 'description', 'Keywords', 'Nudity', 'Editorial'];
const MAX_KEYWORDS = 50;
const ROWS_PER_PAGE = 30;

const accept = (data: object = {}) => json({ result: true, errors: [], data });
const refuse = (error: string) => json({ result: false, errors: [error] });
/** What is not ASCII is deleted. */
const stored = (text = '') => text.replace(/\P{ASCII}/gu, '');

/**
 * Keywords are compared without regard to case, and the first spelling wins, with existing ones
 * ahead of the cell's: Sea merged with "sea, Sky" gives Sea, Sky. Blanks are dropped, so a missing
 * cell adds nothing.
 */
function mergeKeywords(existing: string[], cell?: string): string[] {
  const merged = new Map<string, string>();
  for (const keyword of [...existing, ...stored(cell).split(',')].map((one) => one.trim()))
    if (keyword && !merged.has(keyword.toLowerCase())) merged.set(keyword.toLowerCase(), keyword);
  return [...merged.values()];
}

function checkRow(cells: Record<string, string>, { items }: DepositphotosState): ParsedRow {
  const name = cells.Filename ?? '';
  // Among items of the same name the newest visible one is taken. One that is still hidden counts
  // as not found.
  const item = items.findLast((one) => one.name === name && !one.hiddenReads);
  const conflicts: ParsedRow['conflicts'] = {};
  // The column alone is enough for this conflict, even if the row's cell is empty.
  if (item?.description.trim() && 'description' in cells) conflicts.description = ['e_bi_existing_value'];
  // The limit applies to the merged list: 30 existing and 25 new keywords with 5 in common make 50
  // and pass.
  if (item && cells.Keywords && mergeKeywords(item.keywords, cells.Keywords).length > MAX_KEYWORDS)
    conflicts.keywords = ['e_bi_too_many_keywords'];
  return { name, cells, item, conflicts };
}

/**
 * Conflicts are recorded only for rows with an item, so each row falls into exactly one of the
 * three groups.
 */
function sortRows({ rows = [] }: Wizard) {
  const conflicted = rows.filter(({ conflicts }) => Object.keys(conflicts).length);
  const invalid = rows.filter(({ item }) => !item);
  return { conflicted, invalid, valid: rows.filter((row) => row.item && !conflicted.includes(row)) };
}

function applyRows({ wizard, plays, imports, delays }: DepositphotosState): void {
  for (const { item, cells } of sortRows(wizard).valid) {
    if (!item) continue;
    // Copied before the changes below. A shallow copy will do, because the keywords are replaced
    // by a new array and not altered in place.
    item.before = { item: { ...item }, reads: delays.oldReads };
    if ('description' in cells) item.description = stored(cells.description);
    item.keywords = mergeKeywords(item.keywords, cells.Keywords);
    // An empty cell leaves the flag alone; any text but "yes" clears it.
    if (cells.Nudity) item.nudity = cells.Nudity === 'yes';
    if (cells.Editorial && !plays.keepsEditorial?.includes(item.name))
      item.editorial = cells.Editorial === 'yes';
  }
  Object.assign(imports.at(-1) ?? {}, { isApplied: true });
}

/** Each look at a working wizard brings it nearer to its end. */
function advance(state: DepositphotosState): Wizard {
  const { wizard, plays } = state;
  // With readsLeft at 1 the first look still finds the wizard busy and the second moves it on.
  // Without a number it stays at its step.
  if (wizard.readsLeft === undefined || wizard.readsLeft-- > 0) return wizard;
  // A single conflicted or invalid row is enough for `refused`, from which the valid rows can
  // still be applied.
  if (wizard.step === STEP.parsing)
    wizard.step = sortRows(wizard).valid.length === wizard.rows?.length ? STEP.clean : STEP.refused;
  if (wizard.step === STEP.applying && !plays.applyNeverFinishes) wizard.step = STEP.applied;
  return wizard;
}

function atStep(steps: number[], act: (state: DepositphotosState, visit: PortalVisit) => PortalReply): Route {
  return fromScript((visit, state) =>
    steps.includes(state.wizard.step) ? act(state, visit) : refuse('Wrong step'),
  );
}

/**
 * The whole wizard is replaced, so the chosen format is gone too and must be sent again before the
 * next CSV.
 */
function end(state: DepositphotosState): PortalReply {
  state.wizard = { step: STEP.idle };
  return accept();
}

function takeCsv(state: DepositphotosState, visit: PortalVisit): PortalReply {
  const file = uploadedFile(visit, state, { progressId: '', mode: 'undefined' });
  if (!file) return refuse('Access denied');
  if (!state.wizard.hasFormat) return refuse('No format is chosen');
  const text = file.bytes.toString();
  // The header is read alone first, since the second parse turns it into the keys of each record.
  // Filename must lead; the other columns may be absent or in any order. An empty file has no
  // header and is refused.
  const [header = []]: string[][] = parse(text, { to: 1 });
  if (header[0] !== 'Filename' || !header.every((column) => COLUMNS.includes(column)))
    return refuse('Unknown columns');
  const records: Record<string, string>[] = parse(text, { columns: true, skip_empty_lines: true });
  state.imports.push({ name: file.name, text, isApplied: false });
  // Rows are checked once, against the items as they are now, and keep a reference to the item
  // that an apply will change.
  const rows = records.map((cells) => checkRow(cells, state));
  state.wizard = { step: STEP.parsing, rows, readsLeft: state.delays.parseReads };
  return accept();
}

function refusedRow({ name, item, conflicts }: ParsedRow) {
  if (!item) return { id_deposit_item: null, filename_orig: name, fatal_error: 'e_bi_item_not_found' };
  const fields = Object.entries(conflicts).map(([field, errors]) => [field, { errors }]);
  return { id_deposit_item: item.id, ...Object.fromEntries(fields) };
}

export function batchImportRoutes(): Routes {
  // Belongs to the routes and not to the state, so a uuid stays used when the state is replaced.
  const uuids = new Set<string>();
  return {
    'GET /batch/step': fromScript(({ query: { uuid = '' } }, state) => {
      if (!/^[0-9a-f]{32}$/.test(uuid) || uuids.has(uuid)) return refuse('The uuid is not fresh');
      uuids.add(uuid);
      const wizard = advance(state);
      const counts = Object.entries(sortRows(wizard)).map(([kind, rows]) => [kind, rows.length]);
      return accept({
        step: wizard.step,
        stepData: wizard.step < STEP.refused ? [] : Object.fromEntries(counts),
      });
    }),
    'POST /batch/format': atStep([STEP.idle], ({ wizard }, { fields }) => {
      // A wrong format also withdraws one that was accepted before.
      wizard.hasFormat = Object.entries(FORMAT).every(([name, value]) => fields[name] === value);
      return wizard.hasFormat ? accept() : refuse('Unknown format');
    }),
    'POST /batch/upload': atStep([STEP.idle], takeCsv),
    'POST /batch/apply': atStep([STEP.refused, STEP.clean], (state) => {
      // The items change at once; the reads that follow only delay the report that the apply is
      // finished.
      applyRows(state);
      Object.assign(state.wizard, { step: STEP.applying, readsLeft: state.delays.applyReads });
      return accept();
    }),
    'POST /batch/status/apply': atStep([STEP.applying, STEP.applied], (state) =>
      accept({ status: advance(state).step === STEP.applied ? 'Finished' : 'Processing' }),
    ),
    'POST /batch/close': atStep([STEP.applied], end),
    'POST /batch/abort': atStep([STEP.parsing, STEP.refused, STEP.clean], end),
    'GET /batch/items/*': fromScript(({ path, query }, { wizard }) => {
      const kind = path.split('/').at(-1);
      if ((kind !== 'conflicted' && kind !== 'invalid') || query.ajax !== 'true') return notFound();
      const rows = sortRows(wizard)[kind];
      // The total counts all rows of the kind, though only the first 30 are sent: 45 rows give a
      // total of 45 and a list of 30.
      const parts = [{ total: rows.length }, rows.slice(0, ROWS_PER_PAGE).map(refusedRow)];
      // The body is not JSON as a whole: the total, the rows and the pager's HTML must be split at
      // the separator first.
      const body = [...parts.map((part) => JSON.stringify(part)), '<div class="pager"></div>'].join('%%%%');
      return { headers: { 'content-type': 'text/html' }, body };
    }),
  };
}
