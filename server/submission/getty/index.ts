import type { Agency } from '../core/agency';
import { storedSignInRules } from './sign-in';

export const getty: Agency = {
  id: 'getty',
  run: async (...args) => (await import('./run/pipeline')).runGettyPipeline(...args),
  account: async () => (await import('./account')).account,
  verdicts: async () => (await import('./readers/verdicts')).verdicts,
  signInRules: storedSignInRules,
  earnings: async () => (await import('./readers/earnings/source')).earnings,
};
