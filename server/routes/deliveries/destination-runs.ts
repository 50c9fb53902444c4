import Router from '@koa/router';
import { errorText } from '../../lib/error-text';
import { apiError } from '../../lib/http/api-error';
import { bodyOf } from '../../lib/http/request-body';
import { destinationLog } from '../../submission/destinations/log';
import {
  allRunStates,
  countRunningDestinations,
  isDestinationRunning,
  startDestinationRun,
  stopDestinationRun,
} from '../../submission/destinations/runs';
import { getDestinationPassword, readMaxRuns, saveUploadPrefs } from '../../submission/destinations/store';
import { parseUploadBody } from '../../submission/destinations/validation';
import { forDestination } from './for-destination';

export const ftpDestinationsRunRoutes = new Router();

// Nothing in here waits: of two starts at the same moment, the second must find the first registered.
ftpDestinationsRunRoutes.post(
  '/api/ftp-destinations/:id/upload',
  forDestination((ctx, destination) => {
    const { id, name } = destination;
    if (isDestinationRunning(id)) return apiError(ctx, 409, 'busy', `${name} is already uploading.`);
    const limit = readMaxRuns();
    if (countRunningDestinations() >= limit) {
      const message = `Only ${limit} FTP destination(s) can upload at the same time.`;
      return apiError(ctx, 409, 'too-many-runs', message, { params: { limit } });
    }
    const password = getDestinationPassword(id);
    if (password === null) return apiError(ctx, 400, 'no-password', `${name} has no saved password.`);
    const body = parseUploadBody(bodyOf(ctx));
    if (!body.ok) return apiError(ctx, 400, 'invalid', body.message, { field: body.field });

    const log = destinationLog(destination);
    try {
      saveUploadPrefs(destination, body.value);
    } catch (error) {
      log.error(`could not save the upload choices, run not started: ${errorText(error)}`);
      return apiError(ctx, 500, 'internal', 'Could not start the upload.');
    }
    const { files, folder, remoteDir, csv } = body.value;
    log.info(
      `upload START — ${files.length} file(s) from "${folder}" to ${remoteDir}${csv ? ` + CSV ${csv.format}` : ''}`,
    );
    ctx.status = 202;
    ctx.body = { runId: startDestinationRun({ ...body.value, destination, password }) };
  }),
);

ftpDestinationsRunRoutes.post(
  '/api/ftp-destinations/:id/stop',
  forDestination((ctx, destination) => {
    if (isDestinationRunning(destination.id)) destinationLog(destination).info('stop — aborting the run');
    ctx.body = { stopped: stopDestinationRun(destination.id) };
  }),
);

ftpDestinationsRunRoutes.get('/api/ftp-destination-runs', (ctx) => {
  ctx.body = { runs: allRunStates() };
});
