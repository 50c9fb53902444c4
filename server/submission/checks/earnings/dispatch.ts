/* Several agencies in one request. One that fails says so in its own result, and never costs another its turn. */
import type { AgencyTaskResult, AgencyTaskResults } from '../../../../common/reports/earnings';
import type { ReportAgency } from '../../../../common/reports/report';
import { errorText } from '../../../lib/error-text';
import { debugError } from '../../../lib/logger/debug-log';
import { EARNINGS_TAG } from './tasks';

interface AgencyTask {
  agency: ReportAgency;
  run(): Promise<AgencyTaskResult>;
}

export async function dispatchAgencyTasksParallel(tasks: readonly AgencyTask[]): Promise<AgencyTaskResults> {
  return Object.fromEntries(
    await Promise.all(tasks.map(async (task) => [task.agency, await outcomeOf(task)])),
  );
}

export async function dispatchAgencyTasksInTurn(tasks: readonly AgencyTask[]): Promise<AgencyTaskResults> {
  const results: AgencyTaskResults = {};
  for (const task of tasks) results[task.agency] = await outcomeOf(task);
  return results;
}

async function outcomeOf({ agency, run }: AgencyTask): Promise<AgencyTaskResult> {
  try {
    return await run();
  } catch (error) {
    debugError(EARNINGS_TAG, `${agency}: ${errorText(error)}`);
    return { success: false, error: errorText(error) };
  }
}
