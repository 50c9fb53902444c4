import { errorText } from '../../lib/error-text';
import type { Answer, RunChannel } from '../core/untracked/delivery';
import { busyFailure, loginInProgressFailure, otherFailure } from './failures';
import { log } from './log';
import {
  type DepositphotosLoginResult,
  openDepositphotosSession,
  withDepositphotosProfile,
} from './portal/login';

let loginInProgress = false;

/** Until its browser has closed. No run starts meanwhile: it would wait for the profile with no cause shown. */
export function isLoginInProgress(): boolean {
  return loginInProgress;
}

/** The button in the settings. The answer does not wait for the browser to close; the profile's lock does. */
export async function logIn({ isRunning }: RunChannel): Promise<Answer> {
  if (isRunning) return { status: 409, body: busyFailure() };
  if (loginInProgress) return { status: 409, body: loginInProgressFailure() };
  loginInProgress = true;
  return new Promise((answer) => {
    const flow = async () => {
      const login = await openDepositphotosSession({
        onProgress: ({ message }) => log().info(`login: ${message}`),
      });
      await new Promise<void>((answered) => answer({ ...answerTo(login), after: async () => answered() }));
      await login.session.close();
    };
    void withDepositphotosProfile(flow)
      .catch((error: unknown) => {
        log().error(`login error: ${errorText(error)}`);
        answer({ status: 500, body: otherFailure(errorText(error)) });
      })
      .finally(() => {
        loginInProgress = false;
      });
  });
}

function answerTo(login: DepositphotosLoginResult): Answer {
  if (!login.ok) {
    return {
      status: 502,
      body: { code: login.code === 'aborted' ? 'other' : login.code, error: login.error },
    };
  }
  log().info(`login OK (${login.via})`);
  return { status: 200, body: { ok: true, via: login.via } };
}
