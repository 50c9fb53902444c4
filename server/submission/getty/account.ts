import { type AgencyAccount, inProfileFlow } from '../core/account';
import { storedCredentials, testGettyConnection } from './sign-in';

export const account: AgencyAccount = {
  async testConnection() {
    if (!storedCredentials()) return { success: false, error: 'Missing Getty ESP credentials.' };
    return inProfileFlow({ agency: 'getty', flow: 'test-connection' }, testGettyConnection);
  },
};
