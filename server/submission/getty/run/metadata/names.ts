/* The portal's list can leave a fresh upload without a name long after the page shows one. */
import { sleep } from '../../../../lib/waits';
import type { GettyContribution } from '../../portal/api/contributions';
import { logAs } from '../../portal/log';

const CONTRIB_NAME_POLL_MS = 3000;
const CONTRIB_NAME_MAX_ATTEMPTS = 4;

const log = logAs('getty-match');

/** Rows that stay without a name are given as they are. */
export async function fetchNamedContributions(
  fetchRows: () => Promise<GettyContribution[]>,
  { scrapeNames, signal }: { scrapeNames(): Promise<ReadonlyMap<string, string>>; signal?: AbortSignal },
): Promise<GettyContribution[]> {
  for (let attempt = 1; ; attempt++) {
    const fetched = await fetchRows();
    const unnamedAtFirst = partitionByName(fetched).unnamed.length;
    const rows = unnamedAtFirst > 0 ? fillNamesFromDom(fetched, await scrapeNames()) : fetched;
    const missing = partitionByName(rows).unnamed.length;
    if (missing < unnamedAtFirst) {
      log(`recovered ${unnamedAtFirst - missing} file name(s) from the batch page DOM`);
    }
    if (missing === 0 && attempt > 1)
      log(`all ${rows.length} contribution(s) named after ${attempt} attempt(s)`);
    if (missing === 0 || signal?.aborted) return rows;
    const some = `${missing}/${rows.length} contribution(s)`;
    if (attempt === CONTRIB_NAME_MAX_ATTEMPTS) {
      log(`${some} still unnamed after ${attempt} attempt(s) — proceeding`);
      return rows;
    }
    log(`${some} have no file name yet — retrying in ${CONTRIB_NAME_POLL_MS}ms`);
    await sleep(CONTRIB_NAME_POLL_MS, signal);
    if (signal?.aborted) return rows;
  }
}

export function partitionByName(rows: readonly GettyContribution[]) {
  return { named: rows.filter(hasUsableName), unnamed: rows.filter((row) => !hasUsableName(row)) };
}

export function unnamedReport(unnamed: readonly GettyContribution[]): string {
  const ids = unnamed.map(({ id }) => id).join(', ');
  return `${unnamed.length} contribution(s) have no file name from Getty and could not be matched to a local file — no metadata was sent for them (ids: ${ids})`;
}

function hasUsableName({ file_name }: GettyContribution): boolean {
  return typeof file_name === 'string' && file_name.trim() !== '';
}

/**
 * By number and never by position: another file's metadata is worse than none. Which number the cards show is the same
 * for the whole batch, since one file's id may be another's master id.
 */
function fillNamesFromDom(rows: readonly GettyContribution[], names: ReadonlyMap<string, string>) {
  const key = rows.some(({ id }) => names.has(String(id))) ? 'id' : 'master_id';
  return rows.map((row) => {
    const name = names.get(String(row[key]));
    return name && !hasUsableName(row) ? { ...row, file_name: name } : row;
  });
}
