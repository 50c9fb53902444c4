import type { Agency } from '../core/agency';
import { adobeReleaseList } from './readers/releases';

export const adobe: Agency = {
  id: 'adobe',
  releaseList: adobeReleaseList,
};
