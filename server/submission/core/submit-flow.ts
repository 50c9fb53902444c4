import type { TrackedAgency } from '../../../common/agencies/agencies';
import { exclusiveFlow, flowKey, isInflight, withProfileLock } from '../browser/profile-lock';
import { PROFILE_DIRS } from '../browser/profiles';

/**
 * Goes around each tracked run: it waits for whoever else uses the agency's browser, and fails at once
 * while an earlier run is still inside. Key and lock are free again before its promise settles.
 */
export function runSubmitFlow<Result>(agency: TrackedAgency, body: () => Promise<Result>): Promise<Result> {
  return exclusiveFlow(submitFlowKey(agency), () =>
    withProfileLock(PROFILE_DIRS[agency], body, { agency, flow: 'submit' }),
  );
}

export function isSubmitFlowInflight(agency: TrackedAgency): boolean {
  return isInflight(submitFlowKey(agency));
}

function submitFlowKey(agency: TrackedAgency): string {
  return flowKey(PROFILE_DIRS[agency], 'submit');
}
