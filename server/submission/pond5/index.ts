import { errorText } from '../../lib/error-text';
import type { Agency } from '../core/agency';
import { takeFiles } from '../core/files/each-once';
import { emitBrowser } from '../core/run-voice';
import type { Answer, RunChannel, Start } from '../core/untracked/delivery';
import { parseRunBody } from '../core/untracked/run-request';
import { log } from './portal/log';
import { loginToPond5, withPond5Browser, withPond5Profile } from './portal/login';
import { isPond5ReviewWindowOpen, POND5_REVIEW_WINDOW_OPEN_MESSAGE } from './portal/review-window';
import { runPond5Pipeline } from './run/pipeline';
import { normalizePond5Mode } from './run/run-state';
import { runPond5SelectReady } from './run/select-ready';

const REVIEW_WINDOW_OPEN: Answer = {
  status: 409,
  body: { code: 'reviewWindowOpen', error: POND5_REVIEW_WINDOW_OPEN_MESSAGE },
};

export const pond5: Agency = {
  id: 'pond5',
  delivery: {
    busy: { error: 'Pond5 run already active' },
    idle: { error: 'No running Pond5 run.' },
    starts: { 'upload-apply': startRun, 'select-ready': startSelectReady },
    requests: { login: logIn },
  },
};

function startRun(body: Record<string, unknown>): Start | Answer {
  if (isPond5ReviewWindowOpen()) return REVIEW_WINDOW_OPEN;
  const parsed = parseRunBody(body, { agency: 'pond5', modeOf: normalizePond5Mode, allowsRepeats: true });
  if (!parsed.ok) return { status: 400, body: { error: parsed.error } };
  const options = { ...parsed.options, headless: body.headless !== false };
  return {
    logLine: `upload-apply START — folder=${options.folder} files=${options.files.length} mode=${options.mode}`,
    run: async (emit, signal) => runPond5Pipeline(await takeFiles(options), emit, signal),
  };
}

function startSelectReady(): Start | Answer {
  if (isPond5ReviewWindowOpen()) return REVIEW_WINDOW_OPEN;
  return { logLine: 'select-ready START', run: runPond5SelectReady };
}

/** The button in the settings. The answer does not wait for the browser to close; the profile's lock does. */
async function logIn({ isRunning, emit }: RunChannel): Promise<Answer> {
  // It would otherwise wait for the profile, with no cause shown.
  if (isRunning)
    return { status: 409, body: { error: 'A Pond5 run is active — stop it before logging in.' } };
  if (isPond5ReviewWindowOpen()) return REVIEW_WINDOW_OPEN;
  const onStatus = (message: string) => {
    log().info(`login: ${message}`);
    emitBrowser(emit, message, 'navigate');
  };
  return new Promise((answer) => {
    const flow = () =>
      withPond5Browser({ mode: 'headless' }, async (session) => {
        const login = await loginToPond5(session, onStatus);
        answer(login.ok ? { status: 200, body: login } : { status: 502, body: { error: login.error } });
      });
    withPond5Profile(flow).catch((error: unknown) => {
      log().error(`login error: ${errorText(error)}`);
      answer({ status: 500, body: { error: errorText(error) } });
    });
  });
}
