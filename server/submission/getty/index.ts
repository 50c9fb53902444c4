import type { Agency } from '../core/agency';
import { storedSignInRules } from './sign-in';

export const getty: Agency = {
  id: 'getty',
  run: async (...args) => (await import('./run/pipeline')).runGettyPipeline(...args),
  signInRules: storedSignInRules,
};
