import type { Agency } from '../core/agency';
import { shutterstockReleaseList } from './readers/releases';

export const shutterstock: Agency = {
  id: 'shutterstock',
  releaseList: shutterstockReleaseList,
};
