import Router from '@koa/router';
import {
  isSensitiveKey,
  isServerOwnedKey,
  MASKED_SENTINEL,
  type UnlockAnswer,
} from '../../../common/settings-defaults';
import { apiError, flushPendingApiErrorSummaries } from '../../lib/http/api-error';
import { busEmit } from '../../lib/http/event-bus';
import { isLoopback } from '../../lib/http/loopback';
import { bodyOf } from '../../lib/http/request-body';
import {
  clearDebugLog,
  clearErrorLog,
  readDebugLog,
  readErrorLog,
  setDebugLogs,
  setDebugTags,
  setDebugVerbose,
} from '../../lib/logger/debug-log';
import { lanAddresses } from '../../services/remote/own-addresses';
import { lookForKeyAgain } from '../../services/storage/sealed-settings';
import {
  getLockedKeys,
  getMaskedSettingsMap,
  getSetting,
  isAgencyEnabled,
  setSetting,
} from '../../services/storage/settings';
import { forgetFormerAccount } from '../../submission/browser/forget-session';
import { agencyRecordingsDir, setAgencyRecording } from '../../submission/recorder/gate';
import { summarizeAgencyRecordings } from '../../submission/recorder/store';
import { forgetHostKey } from '../../submission/transfer/sftp/host-keys';
import { ADOBE_SFTP_CONFIG } from '../../submission/transfer/sftp/sftp-uploader';
import { refuseStranger } from '../guards/strangers';

const LOG_LINES = 500;

/** Who sets the remote password may see every credential; who sets the address of a cloud model is sent its key. */
const LEADS_TO_CREDENTIALS =
  /^(remotePassword|remoteAuthEnabled|(ai|extract)(ApiUrl.*|ActiveProviderKey|ApiKeyLegacyOwner))$/;

export const settingsRoutes = new Router();

settingsRoutes.get('/api/settings', (ctx) => {
  ctx.body = getMaskedSettingsMap();
});

settingsRoutes.get('/api/settings/agency-enabled', (ctx) => {
  ctx.body = {
    adobe: isAgencyEnabled('adobe'),
    shutter: isAgencyEnabled('shutter'),
    getty: isAgencyEnabled('getty'),
  };
});

settingsRoutes.put('/api/settings/:key', (ctx) => {
  const key = ctx.params.key as string;
  const given = bodyOf(ctx).value;
  // An object has no text form that anybody could read back.
  if (given === undefined || (typeof given === 'object' && given !== null)) {
    return apiError(ctx, 400, 'settings.missingValue', "Missing 'value' in request body");
  }
  const value = String(given);
  if (isServerOwnedKey(key)) {
    const message = 'This setting is managed by its own page and cannot be written here';
    return apiError(ctx, 400, 'settings.serverOwnedKey', message);
  }
  if (LEADS_TO_CREDENTIALS.test(key) && refuseStranger(ctx, 'change this setting')) return;
  // A keystroke in a masked field sends the placeholder with one more character, hence not only equality.
  if (isSensitiveKey(key) && value.includes(MASKED_SENTINEL)) {
    const message = 'Cannot save masked placeholder — provide the real value or skip this field';
    return apiError(ctx, 400, 'settings.maskedPlaceholder', message);
  }
  forgetFormerAccount(key, value);
  setSetting(key, value);
  LIVE_EFFECTS.get(key)?.(value);
  // Another page would write its next edit to the provider that it still takes for the chosen one.
  busEmit('status', { type: 'settings:changed', payload: { type: 'settings:changed' } });
  ctx.body = { ok: true, key, value: isSensitiveKey(key) && value !== '' ? MASKED_SENTINEL : value };
});

/** Settings that the running process obeys at once. */
const LIVE_EFFECTS = new Map<string, (value: string) => void>([
  // Saving the login again is how the user accepts a new key of the server.
  ['adobestock_sftp_user', () => forgetHostKey(ADOBE_SFTP_CONFIG)],
  ['adobestock_sftp_pass', () => forgetHostKey(ADOBE_SFTP_CONFIG)],
  ['debugLogs', (value) => setDebugLogs(value === '1')],
  ['debugLogTags', (value) => setDebugTags(value.split(','))],
  ['debugLogVerbose', (value) => setDebugVerbose(value === '1')],
  ['recordAgencyReplies', (value) => setAgencyRecording(value === '1')],
]);

// The system may ask whoever sits at this computer to unlock them, so nothing but a press leads here.
settingsRoutes.post('/api/settings/unlock', async (ctx) => {
  if (isLoopback(ctx)) await lookForKeyAgain();
  ctx.body = { locked: getLockedKeys() } satisfies UnlockAnswer;
});

settingsRoutes.get('/api/settings/:key/reveal', (ctx) => {
  if (refuseStranger(ctx, 'see stored values', 'settings.revealNeedsPassword')) return;
  const key = ctx.params.key as string;
  if (getLockedKeys().includes(key)) {
    return apiError(ctx, 409, 'settings.credentialsLocked', 'The stored passwords are locked');
  }
  ctx.body = { value: getSetting(key) ?? '' };
});

settingsRoutes.get('/api/debug-log', (ctx) => {
  flushPendingApiErrorSummaries();
  ctx.body = { lines: readDebugLog(LOG_LINES) };
});

settingsRoutes.delete('/api/debug-log', (ctx) => {
  clearDebugLog();
  ctx.body = { ok: true };
});

settingsRoutes.get('/api/error-log', (ctx) => {
  flushPendingApiErrorSummaries();
  ctx.body = { lines: readErrorLog(LOG_LINES) };
});

settingsRoutes.delete('/api/error-log', (ctx) => {
  clearErrorLog();
  ctx.body = { ok: true };
});

settingsRoutes.get('/api/agency-recordings/summary', async (ctx) => {
  ctx.body = await summarizeAgencyRecordings(agencyRecordingsDir()).catch(() => ({ files: 0, bytes: 0 }));
});

settingsRoutes.get('/api/server/network', (ctx) => {
  ctx.body = { lanIps: lanAddresses(), externalIp: null };
});
