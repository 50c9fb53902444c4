import {
  DEPOSITPHOTOS_UPLOAD_METHOD_KEY,
  resolveDepositphotosUploadMethod,
} from '../../../common/agencies/deliveries/depositphotos';
import { getSetting } from '../../services/storage/settings';
import type { Agency } from '../core/agency';
import { takeFiles } from '../core/files/each-once';
import type { Answer, Start } from '../core/untracked/delivery';
import { parseRunBody, strictMode } from '../core/untracked/run-request';
import { ftpMessage } from '../transfer/transfer-error-kinds';
import {
  busyFailure,
  loginInProgressFailure,
  missingCredentialsFailure,
  otherFailure,
  testConnectionFailure,
} from './failures';
import { depositphotosConnect, listRootOnce, readDepositphotosCredentials } from './ftp/connection';
import { log } from './log';
import { isLoginInProgress, logIn } from './login-request';
import { runDepositphotosPipeline, whatIsMissing } from './run/pipeline';

export const depositphotos: Agency = {
  id: 'depositphotos',
  delivery: {
    busy: busyFailure(),
    idle: otherFailure('No running Depositphotos run.'),
    starts: { 'upload-apply': start },
    requests: {
      'test-connection': async () => ({ status: 200, body: await testConnection() }),
      login: logIn,
    },
    codeOfThrow: (detail) => ({ code: 'other', params: { detail } }),
  },
};

function start(body: Record<string, unknown>): Start | Answer {
  if (isLoginInProgress()) return { status: 409, body: loginInProgressFailure() };
  const parsed = parseRunBody(body, { agency: 'depositphotos', modeOf: strictMode });
  if (!parsed.ok) return { status: 400, body: otherFailure(parsed.error) };
  const uploadMethod = resolveDepositphotosUploadMethod(getSetting(DEPOSITPHOTOS_UPLOAD_METHOD_KEY));
  const options = { ...parsed.options, uploadMethod };
  const missing = whatIsMissing(options);
  if (missing) return { status: 400, body: missing };
  return {
    logLine: `${options.mode} START — method=${uploadMethod} folder=${options.folder} files=${options.files.length}`,
    run: async (emit, signal) => runDepositphotosPipeline(await takeFiles(options), emit, signal),
  };
}

async function testConnection(): Promise<object> {
  const credentials = readDepositphotosCredentials();
  if (!credentials) return { success: false, ...missingCredentialsFailure() };
  const listing = await listRootOnce(depositphotosConnect(credentials));
  if (listing.ok) {
    log().info('test connection OK');
    return { success: true };
  }
  const failure = testConnectionFailure(listing.error);
  log().warn(`test connection failed: ${failure.code} — ${ftpMessage(listing.error)}`);
  return { success: false, ...failure };
}
