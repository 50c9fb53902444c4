import type { ConnectionTestAnswer } from '../../../common/agencies/deliveries/untracked';
import type { Agency } from '../core/agency';
import { takeFiles } from '../core/files/each-once';
import type { Answer, Start } from '../core/untracked/delivery';
import { parseRunBody, strictMode } from '../core/untracked/run-request';
import { closeQuietly, type FtpClientLike } from '../transfer/ftp/ftp-session';
import { ftpMessage } from '../transfer/transfer-error-kinds';
import { dreamstimeConnect, log, readDreamstimeCredentials } from './connection';
import { DREAMSTIME_MISSING_CREDENTIALS, testConnectionError } from './failure-texts';
import { runDreamstimePipeline } from './run';

const BUSY_MESSAGE = 'A Dreamstime run is already in progress.';

export const dreamstime: Agency = {
  id: 'dreamstime',
  delivery: {
    busy: { error: BUSY_MESSAGE },
    idle: { error: 'No running Dreamstime run.' },
    starts: { 'upload-apply': start },
    requests: { 'test-connection': async () => ({ status: 200, body: await testConnection() }) },
  },
};

function start(body: Record<string, unknown>): Start | Answer {
  const parsed = parseRunBody(body, { agency: 'dreamstime', modeOf: strictMode });
  if (!parsed.ok) return { status: 400, body: { error: parsed.error } };
  if (!readDreamstimeCredentials()) return { status: 400, body: { error: DREAMSTIME_MISSING_CREDENTIALS } };
  const { mode, folder, files } = parsed.options;
  return {
    logLine: `${mode} START — folder=${folder} files=${files.length}`,
    run: async (emit, signal) => runDreamstimePipeline(await takeFiles(parsed.options), emit, signal),
  };
}

async function testConnection(): Promise<ConnectionTestAnswer> {
  const credentials = readDreamstimeCredentials();
  if (!credentials) return { success: false, error: DREAMSTIME_MISSING_CREDENTIALS };
  let client: FtpClientLike | undefined;
  try {
    client = await dreamstimeConnect(credentials)();
    await client.list('/');
    log().info('test connection OK');
    return { success: true };
  } catch (error) {
    log().warn(`test connection failed: ${ftpMessage(error)}`);
    return { success: false, error: testConnectionError(error) };
  } finally {
    closeQuietly(client);
  }
}
