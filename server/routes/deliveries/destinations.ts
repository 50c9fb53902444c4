import Router from '@koa/router';
import type { Context } from 'koa';
import type { DestinationView, FtpDestination } from '../../../common/agencies/deliveries/destinations';
import { MASKED_SENTINEL } from '../../../common/settings-defaults';
import { errorText } from '../../lib/error-text';
import { apiError } from '../../lib/http/api-error';
import { bodyOf } from '../../lib/http/request-body';
import { destinationLog } from '../../submission/destinations/log';
import {
  broadcastDestinationsChanged,
  clearRunEntry,
  isDestinationRunning,
} from '../../submission/destinations/runs';
import {
  countRecords,
  createDestination,
  deleteDestination,
  hasDestinationPassword,
  readDestinations,
  updateDestination,
} from '../../submission/destinations/store';
import { hasControlCharacter } from '../../submission/destinations/validation';
import { refuseStranger } from '../guards/strangers';
import { forDestination } from './for-destination';

export const ftpDestinationsRoutes = new Router();

const probes = () => import('../../submission/destinations/probes');

ftpDestinationsRoutes.get('/api/ftp-destinations', (ctx) => {
  ctx.body = { destinations: readDestinations().map(toView) };
});

ftpDestinationsRoutes.post('/api/ftp-destinations', (ctx) => {
  const saved = createDestination(bodyOf(ctx));
  if (!saved.ok) return refuseField(ctx, saved.field);
  ctx.status = 201;
  ctx.body = { destination: toView(saved.value) };
  announce(saved.value, `created (${saved.value.protocol})`);
});

ftpDestinationsRoutes.get(
  '/api/ftp-destinations/:id',
  forDestination((ctx, destination) => {
    ctx.body = { destination: toView(destination), uploadedCount: countRecords(destination.id) };
  }),
);

ftpDestinationsRoutes.put(
  '/api/ftp-destinations/:id',
  forDestination((ctx, destination) => {
    if (isDestinationRunning(destination.id)) return refuseBusy(ctx);
    if (redirectsPassword(destination, bodyOf(ctx)) && refuseStranger(ctx, 'send a saved password elsewhere'))
      return;
    const saved = updateDestination(destination, bodyOf(ctx));
    if (!saved.ok) return refuseField(ctx, saved.field);
    ctx.body = { destination: toView(saved.value) };
    announce(saved.value, 'edited');
  }),
);

ftpDestinationsRoutes.delete(
  '/api/ftp-destinations/:id',
  forDestination((ctx, destination) => {
    if (isDestinationRunning(destination.id)) return refuseBusy(ctx);
    let removedRecords: number;
    try {
      removedRecords = deleteDestination(destination.id);
    } catch (error) {
      destinationLog(destination).error(`delete failed, nothing removed: ${errorText(error)}`);
      return apiError(ctx, 500, 'internal', 'Could not delete the destination.');
    }
    clearRunEntry(destination.id);
    ctx.body = { removedRecords };
    announce(destination, `deleted with ${removedRecords} record(s)`);
  }),
);

// A test that fails has still been carried out, and so answers 200.
ftpDestinationsRoutes.post(
  '/api/ftp-destinations/:id/test',
  forDestination(async (ctx, destination) => {
    ctx.body = await (await probes()).testDestination(destination);
  }),
);

ftpDestinationsRoutes.get(
  '/api/ftp-destinations/:id/folders',
  forDestination(async (ctx, destination) => {
    const { path = '' } = ctx.query;
    if (typeof path !== 'string' || hasControlCharacter(path)) {
      return apiError(ctx, 400, 'invalid', 'Invalid folder path.', { field: 'path' });
    }
    const answer = await (await probes()).browseDestination(destination, path || undefined);
    ctx.status = 'error' in answer ? 502 : 200;
    ctx.body = answer;
  }),
);

/** Whether the saved password would go to another server, or to the same one by another protocol. */
function redirectsPassword(current: FtpDestination, edited: Record<string, unknown>): boolean {
  const keepsPassword = edited.password === undefined || edited.password === MASKED_SENTINEL;
  return (
    keepsPassword && (['protocol', 'host', 'port'] as const).some((field) => edited[field] !== current[field])
  );
}

function toView(destination: FtpDestination): DestinationView {
  const { id } = destination;
  return { ...destination, hasPassword: hasDestinationPassword(id), running: isDestinationRunning(id) };
}

function announce(destination: FtpDestination, change: string): void {
  destinationLog(destination).info(change);
  broadcastDestinationsChanged();
}

function refuseField(ctx: Context, field: string): void {
  apiError(ctx, 400, 'invalid', `Invalid ${field}.`, { field });
}

function refuseBusy(ctx: Context): void {
  apiError(ctx, 409, 'busy', 'The destination is uploading.');
}
