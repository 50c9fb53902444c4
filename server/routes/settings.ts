/*
 * Serves the settings, the debug and error logs, a summary of recorded agency replies and the
 * local network addresses of this computer. The settings list goes out masked, while the reveal
 * route gives a single value as it is stored and therefore checks who asks. A write is checked
 * first, then stored, and then applied to the running process if the setting has a live effect.
 */
import { type NetworkInterfaceInfo, networkInterfaces } from 'node:os';
import Router from '@koa/router';
import { isSensitiveKey, isServerOwnedKey, MASKED_SENTINEL } from '../../common/settings-defaults';
import { apiError, flushPendingApiErrorSummaries } from '../lib/api-error';
import {
  clearDebugLog,
  clearErrorLog,
  readDebugLog,
  readErrorLog,
  setDebugLogs,
  setDebugTags,
  setDebugVerbose,
} from '../lib/logger/debug-log';
import { isLoopback } from '../lib/loopback';
import { bodyOf } from '../lib/request-body';
import { setAgencyRecording, summarizeAgencyRecordings } from '../services/neighbours';
import { isRemoteGateActive } from '../services/remote/remote-gate';
import { getMaskedSettingsMap, getSetting, isAgencyEnabled, setSetting } from '../services/storage/settings';

const LOG_LINES = 500;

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
  // Only a missing value is refused. An empty string passes, so a setting can be emptied.
  if (given === undefined) {
    return apiError(ctx, 400, 'settings.missingValue', "Missing 'value' in request body");
  }
  // Everything is stored as text: the number 1 becomes '1', which the switches in `LIVE_EFFECTS`
  // read as on.
  const value = String(given);
  if (isServerOwnedKey(key)) {
    const message = 'This setting is managed by its own page and cannot be written here';
    return apiError(ctx, 400, 'settings.serverOwnedKey', message);
  }
  // A keystroke in a masked field sends the placeholder with one more character, hence not only equality.
  if (isSensitiveKey(key) && value.includes(MASKED_SENTINEL)) {
    const message = 'Cannot save masked placeholder — provide the real value or skip this field';
    return apiError(ctx, 400, 'settings.maskedPlaceholder', message);
  }
  // Storing comes first, so a write that throws leaves the running process as it was.
  // `LIVE_EFFECTS` is declared further down, which works because this handler runs only after the
  // module has loaded.
  setSetting(key, value);
  LIVE_EFFECTS.get(key)?.(value);
  ctx.body = { ok: true, key, value };
});

/** Settings that the running process obeys at once. */
const LIVE_EFFECTS = new Map<string, (value: string) => void>([
  ['debugLogs', (value) => setDebugLogs(value === '1')],
  ['debugLogTags', (value) => setDebugTags(value.split(','))],
  ['debugLogVerbose', (value) => setDebugVerbose(value === '1')],
  ['recordAgencyReplies', (value) => setAgencyRecording(value === '1')],
]);

// The check applies to every key, not only to the sensitive ones.
settingsRoutes.get('/api/settings/:key/reveal', (ctx) => {
  // Remote access without a password lets every device in the network ask; credentials are not for all of them.
  if (!isLoopback(ctx) && !isRemoteGateActive()) {
    const message = 'Other devices can see stored values only when remote access asks for a password';
    return apiError(ctx, 403, 'settings.revealNeedsPassword', message);
  }
  // A setting without a stored value is answered with an empty string, not with 404.
  ctx.body = { value: getSetting(ctx.params.key as string) ?? '' };
});

settingsRoutes.get('/api/debug-log', (ctx) => {
  // Must come before the reading, else summaries still pending would be absent from the lines.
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
  // A failing summary is answered as if nothing were recorded, so the page gets no error.
  ctx.body = await summarizeAgencyRecordings().catch(() => ({ files: 0, bytes: 0 }));
});

settingsRoutes.get('/api/server/network', (ctx) => {
  ctx.body = { lanIps: lanAddresses(networkInterfaces()), externalIp: null };
});

/**
 * Matches the start of the name in any letter case: 'vEthernet (WSL)' falls under `veth` and
 * 'docker0' under `docker`, while 'eth0' stays. `br-` keeps its hyphen so that other names
 * beginning with 'br' are not caught.
 */
const VIRTUAL_INTERFACE = /^(vmware|vmnet|veth|docker|br-|virbr|vbox|hyper-v|wsl|ham)/i;
/** 172.16.0.0/12 belongs to containers and virtual machines nearly everywhere, 169.254.0.0/16 to no network. */
const UNREACHABLE_ADDRESS = /^(172\.(1[6-9]|2\d|3[01])|169\.254)\./;

/** The addresses under which other devices of the local network can open the page. */
export function lanAddresses(interfaces: NodeJS.Dict<NetworkInterfaceInfo[]>): string[] {
  // The type allows an interface without a list, hence the empty default. The name is tested first
  // because it is gone once the addresses are flattened.
  return Object.entries(interfaces)
    .filter(([name]) => !VIRTUAL_INTERFACE.test(name))
    .flatMap(([, addresses = []]) => addresses)
    .filter(
      ({ family, internal, address }) => family === 'IPv4' && !internal && !UNREACHABLE_ADDRESS.test(address),
    )
    .map(({ address }) => address);
}
