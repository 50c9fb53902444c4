/* The Apply-CSV form. Its result is on the page that the answer redirects to. */
import { parse } from 'csv-parse/sync';
import type { PortalVisit } from '../portal';
import { type PortalReply, page, redirect } from '../portal-replies';
import { NEEDS_EDITS } from './my-uploads';
import { escapeHtml, obstacleAt, type Route } from './session';
import { type Clip, listedClips, type Pond5State } from './state';

const DRY_RUN = 'Only list files found';
const APPLY = 'Apply data to files';
const OPTIONS = ['case_insensitive', 'promiscuous', 'truncate_keywords', 'truncate_name'];
const MAX_BYTES = 5 * 1024 * 1024;
const MAX_KEYWORDS = 50;
const MAX_TITLE = 80;
const FORM_ADDRESS = '/en/index.php?page=apply_csv';

const select = (name: string, ...values: string[]) =>
  `<select name="${name}">${values.map((value) => `<option value="${value}">${value}`).join('')}</select>`;

const FORM = `<title>Apply CSV</title><form method="post" enctype="multipart/form-data">
  ${select('status', '0', NEEDS_EDITS)} ${select('command', '', DRY_RUN, APPLY)}
  ${select('date_format', 'dd/mm/yy', 'mm/dd/yy')}
  ${OPTIONS.map((name, at) => `<label><input type="checkbox" name="${name}" ${at ? '' : 'checked'}>${name}</label>`).join(' ')}
  <input type="file" name="csv_file"> <input type="submit" name="submit" value="Submit"></form>`;

/** An empty cell overwrites too. */
function applyRow(clip: Clip, row: Record<string, string>, fields: PortalVisit['fields']): string {
  const { title = '', description = '' } = row;
  const keywords = (row.keywords ?? '').split(',').flatMap((keyword) => keyword.trim() || []);
  if (keywords.length > MAX_KEYWORDS && !fields.truncate_keywords) return 'Error: too many keywords';
  if (title.length > MAX_TITLE && !fields.truncate_name) return 'Error: the title is too long';
  if (row.modelreleased || row.propertyreleased) return 'Error: your account may not set releases';
  Object.assign(clip, {
    title: title.slice(0, MAX_TITLE),
    description,
    keywords: keywords.slice(0, MAX_KEYWORDS),
    row,
  });
  return 'Updated 1 clip';
}

function resultOf(csv: string, fields: PortalVisit['fields'], state: Pond5State): string[] {
  const { plays } = state;
  if (Buffer.byteLength(csv) > MAX_BYTES) return ['Error: the file is too large'];
  // Neither quotes nor a byte-order mark are taken off the header.
  if (!csv.startsWith('originalfilename,')) return ['Error: no key column'];
  const fold = (name = '') => (fields.case_insensitive ? name.toLowerCase() : name);
  const clips = fields.status === NEEDS_EDITS ? listedClips(state) : [];
  const rows: Record<string, string>[] = parse(csv, { columns: true, skip_empty_lines: true });
  return rows.flatMap((row) =>
    clips
      .filter(({ name }) => fold(name) === fold(row.originalfilename))
      .flatMap((clip) => {
        if (fields.command === DRY_RUN) return `Found ${clip.name} as ${clip.id}`;
        return plays.applyWithoutEffect || plays.notApplied?.includes(clip.name)
          ? []
          : applyRow(clip, row, fields);
      }),
  );
}

export const takeForm: Route = (visit, state) => {
  const obstacle = obstacleAt('apply-form', visit, state);
  if (obstacle) return obstacle;
  const { fields, files } = visit;
  const { command = '' } = fields;
  const csv = files.find(({ field }) => field === 'csv_file')?.bytes.toString();
  if (!csv || !fields.submit || ![DRY_RUN, APPLY].includes(command)) return redirect(FORM_ADDRESS);
  const count = state.applies.push({ command, csv, lines: resultOf(csv, fields, state) });
  return redirect(`${FORM_ADDRESS}&result=${count - 1}`);
};

export function applyPage({ query }: PortalVisit, { applies }: Pond5State): PortalReply {
  const lines = applies[Number(query.result)]?.lines;
  if (!lines) return page(FORM);
  const shown = [...(lines.length ? lines : ['No rows to update']), 'This took 0.2 seconds'];
  return page(`<title>Apply CSV</title>${shown.map((line) => `<p>${escapeHtml(line)}</p>`).join('')}`);
}
