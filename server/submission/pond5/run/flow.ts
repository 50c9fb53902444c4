/* What the run and "Select ready files" share: the profile, the way in, and the ways to end. */
import type { PipelineSummary } from '../../../../common/jobs/pipeline';
import { errorText } from '../../../lib/error-text';
import { dedupedFlow, flowKey } from '../../browser/profile-lock';
import type { PortalSession } from '../../browser/session';
import { type Emit, emitBrowser, emitError, emitNews } from '../../core/run-voice';
import { log } from '../portal/log';
import {
  loginToPond5,
  POND5_PROFILE_DIR,
  withPond5ChallengeRecovery,
  withPond5Profile,
} from '../portal/login';
import type { OnPortal } from './run-state';

export interface Ending {
  message: string;
  outcome?: 'warning';
}

/** Holds the profile for the flow. A failure is told before it is passed on. */
export function runPond5Flow(
  name: 'submit' | 'select-ready',
  emit: Emit,
  flow: () => Promise<void>,
): Promise<void> {
  return dedupedFlow(flowKey(POND5_PROFILE_DIR, name), () =>
    withPond5Profile(flow).catch((error: unknown) => {
      log().error(`${name === 'submit' ? 'Pipeline' : name} error: ${errorText(error)}`);
      emitError(emit, 'error', errorText(error));
      throw error;
    }),
  );
}

export async function enterPond5(
  session: PortalSession,
  emit: Emit,
): Promise<{ onPortal: OnPortal } | { error: string }> {
  const onStatus = (message: string) => emitBrowser(emit, message, 'navigate');
  const login = await loginToPond5(session, onStatus);
  log().info(login.ok ? `signed in (${login.via})` : `not signed in: ${login.error}`);
  return login.ok ? { onPortal: (step) => withPond5ChallengeRecovery(session, onStatus, step) } : login;
}

export function finish(emit: Emit, ending: Ending, summary: PipelineSummary): void {
  emitNews(emit, { type: 'pipeline:stage-changed', stage: 'completed', ...ending });
  emitNews(emit, { type: 'pipeline:completed', summary });
}
