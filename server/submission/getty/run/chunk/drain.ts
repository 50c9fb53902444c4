/* Submitting too early leaves files behind; waiting for the last slow one can take an hour. */
import { SETTINGS_DEFAULTS } from '../../../../../common/settings-defaults';
import { createAwakeClock, sleep } from '../../../../lib/waits';
import { getSetting } from '../../../../services/storage/settings';
import { emitBrowser } from '../../../core/run-voice';
import { logAs } from '../../portal/log';
import { MARKS_SETTLE_MS, reloadCards } from '../../portal/page/steps';
import { type CardCounts, classifyCards } from '../../portal/page/tiles';
import { assertNotSignedOut } from '../../portal/urls';
import type { Chunk } from '../run-state';

export interface DrainResult extends CardCounts {
  exitReason: 'drained' | 'stragglers-cap' | 'absolute-cap';
  elapsedMs: number;
}

interface DrainOutcome {
  reportIncomplete: boolean;
  /** Null when there is something to submit. */
  skipReason: string | null;
}

const POLL_INTERVAL_MS = 10_000;
/** The portal may be away for a moment in a wait of an hour. */
const UNANSWERED_POLLS = 4;
const MINUTE_MS = 60_000;
/** No two looks lie further apart, unless the computer has slept. */
const BETWEEN_LOOKS_MS = 3 * MINUTE_MS;

const log = logAs('getty-drain');

export async function waitProcessingDrain(chunk: Chunk): Promise<DrainResult> {
  const { page, signal, emit, label } = chunk;
  const awakeFor = createAwakeClock(BETWEEN_LOOKS_MS);
  const maxWaitMin = minutesOf('gettyMaxWaitMin');
  const earlyExitMin = Math.min(minutesOf('gettyEarlyExitMin'), maxWaitMin);
  const say = (message: string) => emitBrowser(emit, message, 'wait-processing');
  const endIfStopped = () => {
    if (signal.aborted) throw new Error('waitProcessingDrain aborted', { cause: signal.reason ?? 'aborted' });
  };

  for (;;) {
    endIfStopped();
    // The portal's live updates do not reliably reach an automated page.
    log('poll reload (force fresh DOM before classify)');
    if (!(await reloadCards(chunk, signal, UNANSWERED_POLLS)))
      log('poll reload timed out — continuing anyway');
    await sleep(MARKS_SETTLE_MS, signal);
    endIfStopped();
    assertNotSignedOut(page.url());

    const counts = await classifyCards(chunk);
    const { total, ready, incomplete } = counts;
    const elapsedMs = awakeFor();
    const inFlight = counts.ghost + counts.other;
    const settled = ready + counts.invalid + counts.review;
    const lacking = incomplete > 0 ? `; ${incomplete} need metadata` : '';
    say(`Waiting for Getty to finish processing${label}: ${settled} / ${total} ready${lacking}`);
    const end = (exitReason: DrainResult['exitReason'], message?: string) => {
      const caps = `caps ${earlyExitMin}/${maxWaitMin} min`;
      log(
        `${message ?? exitReason} after ${Math.round(elapsedMs / 1000)}s, ${caps}: ${JSON.stringify(counts)}`,
      );
      if (message) say(message);
      return { ...counts, exitReason, elapsedMs };
    };

    // Without any card the grid has not been drawn yet.
    if (total > 0 && inFlight === 0) return end('drained');
    if (ready > 0 && elapsedMs >= earlyExitMin * MINUTE_MS) {
      const message = `Proceeding with ${ready} ready files; ${inFlight} still in progress (Getty was slow)`;
      return end('stragglers-cap', message);
    }
    if (elapsedMs >= maxWaitMin * MINUTE_MS) {
      const message = `Getty processing did not finish within ${maxWaitMin} minutes — proceeding with what's ready`;
      return end('absolute-cap', message);
    }
    await sleep(POLL_INTERVAL_MS, signal);
  }
}

export function classifyDrainOutcome({ ready, incomplete, invalid }: CardCounts): DrainOutcome {
  const reportIncomplete = incomplete > 0;
  if (ready > 0) return { reportIncomplete, skipReason: null };
  if (incomplete === 0) {
    return { reportIncomplete, skipReason: 'failed Getty validation or did not finish processing' };
  }
  return {
    reportIncomplete,
    skipReason: invalid > 0 ? 'need metadata or failed Getty validation' : 'need metadata',
  };
}

function minutesOf(key: 'gettyEarlyExitMin' | 'gettyMaxWaitMin'): number {
  return Number.parseInt(getSetting(key) ?? '', 10) || Number(SETTINGS_DEFAULTS[key]);
}
