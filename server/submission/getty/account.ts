import { getSetting } from '../../services/storage/settings';
import { type AgencyAccount, inProfileFlow } from '../core/account';
import { testGettyConnection } from './sign-in';

export const account: AgencyAccount = {
  async testConnection() {
    const username = getSetting('getty_esp_username');
    const password = getSetting('getty_esp_password');
    if (!username || !password) return { success: false, error: 'Missing Getty ESP credentials.' };
    return inProfileFlow({ agency: 'getty', flow: 'test-connection' }, () =>
      testGettyConnection(username, password),
    );
  },
};
