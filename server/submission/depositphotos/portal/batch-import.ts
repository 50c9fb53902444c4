import type {
  DepositBatchResult,
  DepositBatchStatus,
} from '../../../../common/agencies/deliveries/depositphotos';
import { errorText } from '../../../lib/error-text';
import { sleep } from '../../../lib/waits';
import { log } from '../log';
import { readProblems } from './batch-problems';
import {
  abortQuietly,
  closeBatch,
  isApplyFinished,
  isParsed,
  readStep,
  STEP,
  sendCsv,
  startApply,
  type WizardStep,
} from './batch-wizard';
import { DepositphotosLoggedOutError, type Portal } from './page-portal';
import { readSessionToken } from './session-token';

const BATCH_POLL_MS = 1000;
const BATCH_PARSE_TIMEOUT_MS = 120_000;
const BATCH_APPLY_TIMEOUT_MS = 300_000;

interface BatchInput {
  csvText: string;
  csvName: string;
  rows: number;
  idToName: ReadonlyMap<string, string>;
  relogin(): Promise<boolean>;
  signal: AbortSignal;
}

/** How far an import has come, which decides what a failure means. */
interface Trace {
  sent?: 'csv' | 'apply';
  stale?: DepositBatchResult['stale'];
}

/** Applies all rows or none, with at most one login. Never throws. Once the apply is sent, a stop has no effect. */
export async function applyDepositCsv(portal: Portal, input: BatchInput): Promise<DepositBatchResult> {
  const trace: Trace = {};
  const result = await attemptWithRelogin(portal, input, trace);
  return trace.stale ? { ...result, stale: trace.stale } : result;
}

function ending(status: DepositBatchStatus, error?: string): DepositBatchResult {
  return { status, problems: [], moreProblems: 0, ...(error && { error }) };
}

async function attemptWithRelogin(
  portal: Portal,
  input: BatchInput,
  trace: Trace,
): Promise<DepositBatchResult> {
  for (let mayLogIn = true; ; mayLogIn = false) {
    try {
      return await attempt(portal, input, trace);
    } catch (error) {
      const isApplySent = trace.sent === 'apply';
      const failed = isApplySent ? 'unconfirmed' : 'error';
      if (!(mayLogIn && error instanceof DepositphotosLoggedOutError) || input.signal.aborted) {
        if (trace.sent === 'csv') await abortQuietly(portal);
        log().warn(`Batch import failed: ${errorText(error)}`);
        return input.signal.aborted && !isApplySent ? ending('aborted') : ending(failed, errorText(error));
      }
      log().warn(`Batch import: logged out ${isApplySent ? 'after' : 'before'} apply — logging in again`);
      if (!(await input.relogin())) return ending(failed, 'Depositphotos login was not completed');
      if (isApplySent) return finishAfterRelogin(portal);
    }
  }
}

async function attempt(portal: Portal, input: BatchInput, trace: Trace): Promise<DepositBatchResult> {
  const { rows, signal } = input;
  const cancel = async (result: DepositBatchResult) => {
    await abortQuietly(portal);
    return result;
  };
  trace.sent = undefined;
  if (signal.aborted) return ending('aborted');
  const { step, stale } = await clearStaleBatch(portal);
  if (step !== STEP.idle) return ending('busy', `Batch import is at step ${step}`);
  trace.stale ??= stale;
  if (signal.aborted) return ending('aborted');

  const token = await readSessionToken(portal);
  trace.sent = 'csv';
  await sendCsv(portal, token, input.csvName, input.csvText);
  const parse = await waitForParse(portal, signal);
  if (parse === 'stopped') return cancel(ending('aborted'));
  if (parse === 'timeout') {
    return cancel(ending('error', 'Depositphotos did not finish checking the CSV within 2 minutes'));
  }
  if (parse.step !== STEP.parsed || parse.conflicted > 0 || parse.invalid > 0 || parse.valid !== rows) {
    const refused = await readProblems(portal, parse, input.idToName);
    log().warn(
      `Batch import parse not clean (step ${parse.step}, valid ${parse.valid} of ${rows}) — nothing applied`,
    );
    return cancel({ status: 'rejected', ...refused });
  }
  if (signal.aborted) return cancel(ending('aborted'));

  trace.sent = 'apply';
  log().info(`Batch import: applying ${rows} rows`);
  // It may be running all the same.
  await startApply(portal).catch(warnUnlessLoggedOut('/batch/apply answer unreadable'));
  if (!(await waitForApply(portal))) {
    log().warn('Batch import: apply not confirmed finished within 5 minutes — left open');
    return ending('unconfirmed');
  }
  await closeBatch(portal).catch(warnUnlessLoggedOut('/batch/close failed after a finished apply'));
  log().info('Batch import applied and closed');
  return ending('applied');
}

function warnUnlessLoggedOut(what: string): (error: unknown) => void {
  return (error) => {
    if (error instanceof DepositphotosLoggedOutError) throw error;
    log().warn(`Batch import: ${what} — ${errorText(error)}`);
  };
}

/** Gives the step at which it leaves the wizard. */
async function clearStaleBatch(portal: Portal): Promise<{ step: number; stale?: Trace['stale'] }> {
  const found = await readStep(portal);
  const { step } = found;
  if (step === STEP.applied) await closeBatch(portal);
  else if (isParsed(found)) await abortQuietly(portal);
  else {
    if (step !== STEP.idle) log().warn(`Batch import is busy (step ${step})`);
    return { step };
  }
  const stale = step === STEP.applied ? 'closed' : 'cancelled';
  log().warn(`Batch import: a stale batch at step ${step} was ${stale} before this run's own`);
  return { step: (await readStep(portal)).step, stale };
}

/** Neither wait gives up on a request under way: the next one to the wizard must not overtake it. */
async function waitForParse(
  portal: Portal,
  signal: AbortSignal,
): Promise<WizardStep | 'stopped' | 'timeout'> {
  const deadline = Date.now() + BATCH_PARSE_TIMEOUT_MS;
  do {
    const step = await readStep(portal);
    if (isParsed(step)) return step;
    if (!signal.aborted && Date.now() >= deadline) return 'timeout';
    await sleep(BATCH_POLL_MS, signal);
  } while (!signal.aborted);
  return 'stopped';
}

async function waitForApply(portal: Portal): Promise<boolean> {
  const deadline = Date.now() + BATCH_APPLY_TIMEOUT_MS;
  while (!(await isApplyFinished(portal).catch(warnUnlessLoggedOut('status read failed')))) {
    if (Date.now() >= deadline) return false;
    await sleep(BATCH_POLL_MS);
  }
  return true;
}

async function finishAfterRelogin(portal: Portal): Promise<DepositBatchResult> {
  try {
    const { step } = await readStep(portal);
    if (step !== STEP.applied) return ending('unconfirmed', `Batch import at step ${step} after the apply`);
    await closeBatch(portal);
    return ending('applied');
  } catch (error) {
    return ending('unconfirmed', errorText(error));
  }
}
