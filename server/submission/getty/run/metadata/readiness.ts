import { sleep } from '../../../../lib/waits';
import { emitBrowser } from '../../../core/run-voice';
import { fetchContributions, type GettyContribution } from '../../portal/api/contributions';
import { type Chunk, logRun } from '../run-state';

const VIDEO_META_MAX_POLL = 6;
const VIDEO_META_POLL_MS = 5000;

/** Whether every card became submittable. If not, the user is told which field each one lacks. */
export async function waitMetadataReady({ page, batchId, signal, emit, label }: Chunk): Promise<boolean> {
  let lastSignature = '';
  for (let poll = 1; !signal.aborted; poll++) {
    const rows = await fetchContributions(page, batchId);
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
  return rows.filter(hasErrors).flatMap(({ id, file_name, errors }) =>
    Object.entries(errors ?? {}).map(([field, messages]) => {
      const message = (Array.isArray(messages) && messages[0]) || "can't be blank";
      return `${file_name || `contribution ${id}`}: ${field} ${message}`;
    }),
  );
}

function hasErrors({ submittable, errors }: GettyContribution): boolean {
  return submittable !== true && Object.keys(errors ?? {}).length > 0;
}
