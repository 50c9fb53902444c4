import type { LoginTestAnswer } from '../../../common/agencies/accounts';
import { HOST_KEY_CHANGED } from '../../../common/agencies/deliveries/destinations';
import { getSetting } from '../../services/storage/settings';
import { type AgencyAccount, inProfileFlow, transferTestError } from '../core/account';
import { testSftpConnection } from '../transfer/sftp/sftp-session';
import { ADOBE_SFTP_CONFIG } from '../transfer/sftp/sftp-uploader';
import { classifySftpError, ftpMessage } from '../transfer/transfer-error-kinds';
import { adobeListImages, adobeLogin } from './portal/older/operations';
import { adobeSubmit } from './portal/older/submit';
import { testAdobePortalConnection } from './portal/session/login';
import { openSftpPanel } from './portal/session/sftp-panel';

export const account: AgencyAccount = {
  testConnection: (scope) => (scope === 'portal' ? testPortal() : testSftp()),
  openSftpPanel,
  older: { login: adobeLogin, listImages: adobeListImages, submit: adobeSubmit },
};

async function testPortal(): Promise<LoginTestAnswer> {
  if (!getSetting('adobestock_email') || !getSetting('adobestock_pass')) {
    return { success: false, error: 'Missing Portal credentials.' };
  }
  const flow = { agency: 'adobe', flow: 'test-portal-connection' } as const;
  const result = await inProfileFlow(flow, testAdobePortalConnection);
  if (result.ok) return { success: true };
  return {
    success: false,
    error: result.error || 'Connection failed.',
    code: result.code,
    params: result.params,
  };
}

async function testSftp(): Promise<LoginTestAnswer> {
  const username = getSetting('adobestock_sftp_user');
  const password = getSetting('adobestock_sftp_pass');
  if (!username || !password) return { success: false, error: 'Missing SFTP credentials.' };
  let failure: unknown;
  const success = await testSftpConnection({ ...ADOBE_SFTP_CONFIG, username, password }, (error) => {
    failure = error;
  });
  if (success) return { success };
  return {
    success,
    error: transferTestError(ADOBE_SFTP_CONFIG.host, classifySftpError(failure), failure),
    code: ftpMessage(failure).includes(HOST_KEY_CHANGED) ? 'hostKeyChanged' : undefined,
  };
}
