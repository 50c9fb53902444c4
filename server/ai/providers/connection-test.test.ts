import sharp from 'sharp';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { openMemoryDatabase, storeSettings } from '../../../tests/memory-database';
import { type ModelServer, startModelServer } from '../../../tests/stand-ins/models/model-server';
import { closeDatabase } from '../../services/storage/database';
import { testExtractConnection, testVisionConnection } from './configured-test';
import { probeLlamacppRoot } from './probes';

let one: ModelServer;
let two: ModelServer;

beforeEach(async () => {
  openMemoryDatabase();
  one = await startModelServer({ apiKey: 'key', models: ['m'] });
  two = await startModelServer({ apiKey: 'key', models: [] });
  storeSettings({ aiProvider: 'api', aiApiUrl: one.apiUrl, aiApiKey: 'key', aiModel: 'm', ollamaModel: 'm' });
});

afterEach(async () => {
  closeDatabase();
  await Promise.all([one.close(), two.close()]);
});

/** For each field its fault, or else its status. */
async function verdicts(settings: Record<string, string> = {}) {
  storeSettings(settings);
  const { ok, stages = [] } = await testVisionConnection(true);
  expect(ok).toBe(stages.every(({ status }) => status !== 'fail'));
  return stages.map(({ status, detail }) => detail ?? status);
}

test('a billed request is sent only when asked for; it carries a real picture and needs no text back', async () => {
  expect(await testVisionConnection(false)).toMatchObject({ ok: true, provider: 'api', models: ['m'] });
  expect(await testExtractConnection()).toEqual({ ok: true, provider: 'api' });
  expect(one.chats()).toEqual([]);
  one.state.fault = ({ method }) =>
    method === 'POST' ? { status: 200, body: { choices: [{ finish_reason: 'length' }] } } : undefined;
  expect(await verdicts()).toEqual(['pass', 'pass', 'pass']);
  const picture = one.chats()[0]!.body.messages[0].content[1].image_url.url.split(',')[1];
  // Anthropic and Google refuse one of a single pixel.
  const { data, info } = await sharp(Buffer.from(picture, 'base64'))
    .raw()
    .toBuffer({ resolveWithObject: true });
  expect([info.width, info.height, new Set(data).size > 1]).toEqual([64, 64, true]);
});

test('one fault marks one field', async () => {
  const has = (text: string) => expect.stringContaining(text);
  expect(await verdicts({ aiModel: '' })).toEqual(['pass', 'pass', 'No model is configured.']);
  expect(await verdicts({ aiModel: 'x' })).toEqual(['pass', 'pass', has('404 — {"error"')]);
  expect(await verdicts({ aiApiKey: 'wrong' })).toEqual(['pass', has('AI API returned 401: '), 'skipped']);
  expect(await testExtractConnection()).toEqual({ ok: false, error: has('AI API returned 401: ') });
  expect(await verdicts({ aiApiKey: '“key”' })).toEqual([
    'pass',
    has('not usable as an HTTP header'),
    'skipped',
  ]);
  one.state.fault = () => ({ status: 403, body: 'sk-very-secret is barred' });
  expect((await verdicts({ aiApiKey: 'sk-very-secret' }))[1]).toBe('AI API returned 403: *** is barred');
  one.state.fault = () => ({ status: 200, body: 'hm' });
  const noList = 'AI API returned 200 but no model list: hm';
  expect(await verdicts({ aiApiKey: 'key' })).toEqual([noList, 'skipped', 'skipped']);
  expect((await verdicts({ aiApiUrl: one.url }))[0]).toBe(
    `${noList} — does the endpoint URL need a /v1 suffix?`,
  );
  expect(await verdicts({ aiApiUrl: ' ; ' })).toEqual(['No endpoint configured', 'skipped', 'skipped']);
});

test('Google refuses a key with 400, in a list, and Together lists its models without a frame', async () => {
  const refusal = [{ error: { code: 400, message: 'API key not valid. Please pass a valid API key.' } }];
  one.state.fault = () => ({ status: 400, body: refusal });
  expect((await verdicts()).map((verdict) => verdict.slice(0, 20))).toEqual([
    ...['pass', 'AI API returned 400:', 'skipped'],
  ]);
  for (const [body, ok] of [
    [[{ id: 'm' }], true],
    [refusal, false],
  ] as const) {
    one.state.fault = () => ({ status: 200, body });
    expect((await testVisionConnection(false)).ok).toBe(ok);
  }
});

test("Anthropic's list of models wants the key in a header of its own, which goes to no other host", async () => {
  const address = (server: ModelServer) => server.url.replace('http://', '');
  vi.stubEnv('CVO_SMOKE_HOST_RESOLVER_RULES', `MAP api.anthropic.com ${address(one)}, MAP * ~NOTFOUND`);
  one.state.fault = ({ method, headers }) => {
    const hasOwn = headers['x-api-key'] === 'key' && headers['anthropic-version'] && !headers.authorization;
    return method === 'GET' && !hasOwn ? { status: 401 } : undefined;
  };
  one.state.apiKey = undefined;
  expect(await verdicts({ aiApiUrl: 'http://api.anthropic.com/v1' })).toEqual(['pass', 'pass', 'pass']);
  expect(await testExtractConnection()).toEqual({ ok: true, provider: 'api' });
  expect(one.chats()[0]!.headers.authorization).toBe('Bearer key');
  vi.unstubAllEnvs();
});

test('of several endpoints the failing one is named, and an address goes before a key', async () => {
  const both = await verdicts({ aiApiUrl: `${one.apiUrl};${two.apiUrl}` });
  expect(both[2]).toContain(`${two.apiUrl} — 404 — `);
  two.state.fault = () => 'drop';
  expect(await verdicts({ aiApiKey: 'wrong' })).toEqual([
    expect.stringContaining(`Cannot connect to AI API at ${two.apiUrl} — is it running? (`),
    'skipped',
    'skipped',
  ]);
  expect((await testVisionConnection(false)).endpoints).toHaveLength(2);
});

test('Ollama must list the model on every endpoint, and is never made to load it', async () => {
  expect(await verdicts({ aiProvider: 'ollama', ollamaUrl: one.url })).toEqual(['pass', 'pass']);
  expect(await verdicts({ ollamaUrl: two.url })).toEqual(['pass', '"m" is not installed. Available: none']);
  expect((await verdicts({ ollamaUrl: `${one.url};${two.url}` }))[1]).toBe(
    `${two.url} — "m" is not installed there.`,
  );
  two.state.fault = () => ({ status: 503 });
  expect(await verdicts()).toEqual(['Ollama returned 503', 'skipped']);
  storeSettings({ extractSeparateModel: 'true', extractOllamaUrl: one.url });
  expect(await testExtractConnection()).toEqual({ ok: true, provider: 'ollama', models: ['m'] });
  expect(one.chats()).toEqual([]);
});

test('the llama.cpp router is ready, loading or away', async () => {
  one.state.fault = ({ path, headers }) => ({
    status: 200,
    body:
      path === '/models' && headers.authorization === 'Bearer t' ? { data: [{ id: 'a' }, { id: '' }] } : {},
  });
  expect(await probeLlamacppRoot('t', one.url)).toEqual({ ok: true, provider: 'llamacpp', models: ['a'] });
  one.state.fault = () => ({ status: 503 });
  expect(await probeLlamacppRoot('t', one.url)).toMatchObject({ ok: true, loading: true });
  one.state.fault = () => 'drop';
  expect(await probeLlamacppRoot('t', one.url)).toEqual({
    ok: false,
    error: expect.stringContaining('Cannot reach'),
  });
});
