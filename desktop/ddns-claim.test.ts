import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { type StandInAnswer, startStandIn } from '../tests/stand-ins/json-service';
import { type DdnsDeps, handleDdnsClaim, handleDdnsRelease } from './ddns-claim';

let service: Awaited<ReturnType<typeof startStandIn>>;
let logged: string[];
let deps: DdnsDeps;

beforeAll(async () => {
  service = await startStandIn(() => ({}));
});
afterAll(() => service.close());

beforeEach(() => {
  service.requests.length = 0;
  logged = [];
  deps = { workerBase: service.url, jwt: 'account', log: (_, message) => logged.push(message) };
});

const claimed = { subdomain: 'me', url: 'https://me.example' };
const refused = (error?: unknown): StandInAnswer => ({ status: 403, body: { error } });

it.each<[string, StandInAnswer, object, RegExp?]>([
  ['a new name', { body: { ...claimed, token: 'T' } }, { ...claimed, token: 'T' }],
  ['no token', { body: claimed }, claimed],
  ['a taken name', refused('name_taken'), { error: 'name_taken' }],
  [
    'a refused account',
    refused('invalid_jwt'),
    { error: 'unauthorized' },
    /^claim auth failure: "invalid_jwt"/,
  ],
  [
    'a code of the release',
    refused('not_owner'),
    { error: 'network' },
    /^unknown claim error code: "not_owner"/,
  ],
  ['no code', refused(), { error: 'network' }, /^unknown claim error code: /],
  [
    'a page',
    { status: 502, body: '<html>' },
    { error: 'network' },
    /^claim body not JSON: status=502 text=<html>$/,
  ],
])('a claim answered with %s', async (_, answer, expected, log) => {
  service.answer = () => answer;
  expect(await handleDdnsClaim('me', false, deps)).toEqual(expected);
  expect(logged).toEqual(log ? [expect.stringMatching(log)] : []);
});

it('a claim without an address keeps the token out of the log', async () => {
  service.answer = () => ({ body: { subdomain: 'me', token: 'secret' } });
  expect(await handleDdnsClaim('me', false, deps)).toEqual({ error: 'network' });
  expect(logged).toEqual(['claim success body missing subdomain/url: {"subdomain":"me"}']);
});

it.each<[string, StandInAnswer, object]>([
  [
    'the rest of the names',
    { body: { released: true, remaining: ['a'] } },
    { released: true, remaining: ['a'] },
  ],
  ['no list of the rest', { body: { released: true, remaining: 1 } }, { released: true }],
  ['no confirmation', { body: { released: 'yes' } }, { error: 'network' }],
  ['a foreign name', refused('not_owner'), { error: 'not_owner' }],
  ['a code of the claim', refused('name_taken'), { error: 'network' }],
])('a release answered with %s', async (_, answer, expected) => {
  service.answer = () => answer;
  expect(await handleDdnsRelease('me', deps)).toEqual(expected);
});

describe('the request', () => {
  it('carries the account, and the wish to adopt only when there is one', async () => {
    await handleDdnsClaim('me', false, deps);
    await handleDdnsClaim('me', true, deps);
    await handleDdnsRelease('me', deps);
    expect(service.requests.map(({ path, text }) => [path, JSON.parse(text)])).toEqual([
      ['/ddns/claim', { subdomain: 'me' }],
      ['/ddns/claim', { subdomain: 'me', adopt: true }],
      ['/ddns/release', { subdomain: 'me' }],
    ]);
    expect(service.requests[0]?.headers.authorization).toBe('Bearer account');
  });

  it('is not made without an account or a service', async () => {
    expect(await handleDdnsClaim('me', false, { ...deps, jwt: null })).toEqual({ error: 'unauthorized' });
    const unconfigured = { ...deps, workerBase: undefined };
    expect(await handleDdnsRelease('me', unconfigured)).toEqual({ error: 'not_configured' });
    expect(service.requests).toEqual([]);
  });

  it('that reaches nobody is a matter of the network', async () => {
    const offline = { ...deps, workerBase: 'http://127.0.0.1:1' };
    expect(await handleDdnsClaim('me', false, offline)).toEqual({ error: 'network' });
    expect(logged).toEqual([expect.stringMatching(/^claim fetch threw: ./)]);
  });
});
