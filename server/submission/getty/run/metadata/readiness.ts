import { sleep } from '../../../../lib/waits';
import { emitBrowser } from '../../../core/run-voice';
import { fetchContributions, type GettyContribution } from '../../portal/api/contributions';
import { ownAmong } from '../../portal/page/tiles';
import { type Chunk, entryNamed, logRun } from '../run-state';

const VIDEO_META_MAX_POLL = 6;
const VIDEO_META_POLL_MS = 5000;

/** Whether every card became submittable. If not, the user is told which field each one lacks. */
export async function waitMetadataReady(chunk: Chunk): Promise<boolean> {
  const { page, batchId, signal, emit, label } = chunk;
  let lastSignature = '';
  for (let poll = 1; !signal.aborted; poll++) {
    const rows = ownAmong(chunk, await fetchContributions(page, batchId, signal), 'file_name');
    chunk.missing = missingFields(rows, chunk);
    const ready = rows.filter(({ submittable }) => submittable === true).length;
    emitBrowser(
      emit,
      `Waiting for Getty to apply metadata${label}: ${ready}/${rows.length} ready`,
      'metadata',
    );
    if (rows.length > 0 && ready === rows.length) {
      logRun(`metadata ready${label}: ${ready}/${rows.length}`);
      return true;
    }
    const signature = errorSignature(rows);
    const isStable = signature !== '' && signature === lastSignature;
    if (isStable || poll === VIDEO_META_MAX_POLL) {
      for (const line of errorLines(rows)) emitBrowser(emit, line, 'metadata');
      logRun(
        isStable
          ? `metadata wait: stable validation errors${label} — bailing early`
          : `metadata wait: cap reached${label}`,
      );
      return false;
    }
    lastSignature = signature;
    await sleep(VIDEO_META_POLL_MS, signal);
  }
  return false;
}

function errorSignature(rows: readonly GettyContribution[]): string {
  const texts = rows.filter(hasErrors).map(({ id, errors }) => `${id}:${JSON.stringify(errors)}`);
  return texts.sort().join('|');
}

function errorLines(rows: readonly GettyContribution[]): string[] {
  return rows
    .filter(hasErrors)
    .flatMap((row) => errorsOf(row).map((error) => `${row.file_name || `contribution ${row.id}`}: ${error}`));
}

function errorsOf({ errors }: GettyContribution): string[] {
  return Object.entries(errors ?? {}).map(([field, messages]) => {
    const message = (Array.isArray(messages) && messages[0]) || "can't be blank";
    return `${field} ${message}`;
  });
}

export const NO_COUNTRY = "country_of_shoot can't be blank";
const COUNTRY_HINT = `${NO_COUNTRY} (enter a Country for it, or a Default Country in Settings → General)`;

/** By path, for the user to read beside the file that did not go. */
export function missingFields(
  rows: readonly GettyContribution[],
  chunk: Pick<Chunk, 'entries'>,
): Map<string, string> {
  return new Map(
    rows.filter(hasErrors).flatMap((row) => {
      const entry = entryNamed(chunk, row.file_name ?? '');
      const errors = errorsOf(row).join(', ').replace(NO_COUNTRY, COUNTRY_HINT);
      return entry ? [[entry.absPath, errors] as const] : [];
    }),
  );
}

function hasErrors({ submittable, errors }: GettyContribution): boolean {
  return submittable !== true && Object.keys(errors ?? {}).length > 0;
}
