import type { Agency } from '../core/agency';
import { shutterstockReleaseList } from './readers/releases';
import { shutterstockSignInRules } from './sign-in';

export const shutterstock: Agency = {
  id: 'shutterstock',
  run: async (...args) => (await import('./run/pipeline')).runShutterstockPipeline(...args),
  verdicts: async () => (await import('./readers/verdicts')).verdicts,
  signInRules: shutterstockSignInRules,
  account: async () => (await import('./account')).account,
  releaseList: shutterstockReleaseList,
  earnings: async () => (await import('./readers/earnings/source')).earnings,
};
