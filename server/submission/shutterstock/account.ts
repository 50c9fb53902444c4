import type { LoginTestAnswer } from '../../../common/agencies/accounts';
import { type AgencyAccount, inProfileFlow, transferTestError } from '../core/account';
import { testFtpsConnection } from '../transfer/ftp/ftp-session';
import { SHUTTERSTOCK_FTPS_CONFIG } from '../transfer/ftp/ftps-uploader';
import { classifyFtpError } from '../transfer/transfer-error-kinds';
import { isShutterstockSessionWarm } from './portal/session/cookies';
import { shutterstockListImages, shutterstockLogin } from './portal/session/stand-alone';
import { shutterstockSubmit } from './run/legacy-submit';
import { storedLogin } from './sign-in';

const login = () => shutterstockLogin(storedLogin());

export const account: AgencyAccount = {
  testConnection,
  older: { login, listImages: shutterstockListImages, submit: shutterstockSubmit },
};

const SESSION_READY: LoginTestAnswer = { outcome: 'session-ready', success: true };

/** The file server tells a wrong password at once, and without a window. */
async function testConnection(): Promise<LoginTestAnswer> {
  const { user, password } = storedLogin();
  if (!user || !password)
    return { outcome: 'wrong-credentials', success: false, error: 'Missing credentials.' };
  let failure: unknown;
  const server = { ...SHUTTERSTOCK_FTPS_CONFIG, username: user, password };
  const isIn = await testFtpsConnection(server, (error) => {
    failure = error;
  });
  if (!isIn) {
    const kind = classifyFtpError(failure);
    const outcome = kind === 'login-refused' ? 'wrong-credentials' : 'portal-failed';
    return { outcome, success: false, error: transferTestError(server.host, kind, failure) };
  }
  if (isShutterstockSessionWarm()) return SESSION_READY;
  const { ok, error } = await inProfileFlow(
    { agency: 'shutterstock', flow: 'test-portal-connection' },
    login,
  );
  return ok ? SESSION_READY : { outcome: 'portal-failed', success: false, error: error || 'Login failed.' };
}
