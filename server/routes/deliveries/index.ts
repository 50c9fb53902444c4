import type Router from '@koa/router';
import { UNTRACKED_AGENCIES } from '../../../common/agencies/agencies';
import { csvExportRoutes } from './csv-export';
import { ftpDestinationsRunRoutes } from './destination-runs';
import { ftpDestinationsRoutes } from './destinations';
import { createRunRoutes } from './run-routes';
import { untrackedUploadsRoutes } from './untracked-uploads';

export const deliveriesRouters: readonly Router[] = [
  csvExportRoutes,
  ftpDestinationsRoutes,
  ftpDestinationsRunRoutes,
  ...UNTRACKED_AGENCIES.map(createRunRoutes),
  untrackedUploadsRoutes,
];
