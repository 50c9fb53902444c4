import type Router from '@koa/router';
import { csvExportRoutes } from './csv-export';
import { ftpDestinationsRunRoutes } from './destination-runs';
import { ftpDestinationsRoutes } from './destinations';

export const deliveriesRouters: readonly Router[] = [
  csvExportRoutes,
  ftpDestinationsRoutes,
  ftpDestinationsRunRoutes,
];
