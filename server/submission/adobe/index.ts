import type { Agency } from '../core/agency';
import { adobeSignInRules } from './portal/session/sign-in-rules';
import { adobeReleaseList } from './readers/releases';

export const adobe: Agency = {
  id: 'adobe',
  run: async (...given) => (await import('./run/pipeline')).runAdobePipeline(...given),
  verdicts: async () => (await import('./readers/verdicts')).verdicts,
  signInRules: adobeSignInRules,
  account: async () => (await import('./account')).account,
  releaseList: adobeReleaseList,
  earnings: async () => (await import('./readers/earnings/source')).earnings,
};
