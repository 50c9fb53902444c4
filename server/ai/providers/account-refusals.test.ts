import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { AiRecognitionError } from '../core/errors';
import { accountRefusalOf } from './account-refusals';
import { openAiProvider } from './providers';

/** What a batch makes of an endpoint's answer, through the layers that word the failure of a photo. */
async function refusal(status: number, body: string, headers: Record<string, string> = {}) {
  const server = createServer((_, answer) => answer.writeHead(status, headers).end(body)).listen(
    0,
    '127.0.0.1',
  );
  onTestFinished(() => void server.close());
  await new Promise((resolve) => server.once('listening', resolve));
  const apiUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
  const cause = await openAiProvider
    .chat({ apiUrl, apiKey: 'k', model: 'm' }, [{ role: 'user', text: 'Look' }])
    .catch((error: unknown) => error);
  return accountRefusalOf(new AiRecognitionError('Vision step failed', {}, undefined, { cause }));
}

test.each([
  ['seconds', () => '7', 7000],
  ['a date', () => new Date(Date.now() + 30_500).toUTCString(), expect.closeTo(30_000, -4)],
  ['an hour', () => '3600', 60_000],
  ['nothing', undefined, 20_000],
  ['nonsense', () => 'soon', 20_000],
])('a used-up limit is waited for as the endpoint says: %s', async (_, retryAfter, waitMs) => {
  const headers = retryAfter && { 'Retry-After': retryAfter() };
  expect(await refusal(429, '', headers)).toEqual({ kind: 'pace', waitMs });
});

test.each([503, 529])('%i asks to wait as well', async (status) => {
  expect(await refusal(status, '', { 'Retry-After': '7' })).toEqual({ kind: 'overload', waitMs: 7000 });
});

test.each([
  [401, '', { kind: 'key' }],
  [
    400,
    '[{"error":{"code":400,"message":"API key not valid. Please pass a valid API key."}}]',
    { kind: 'key' },
  ],
  [400, '{"error":{"message":"API key expired. Please renew the API key."}}', { kind: 'key' }],
  [
    400,
    '{"error":{"type":"invalid_request_error","message":"Your credit balance is too low to access the API."}}',
    { kind: 'key' },
  ],
  [400, '{"error":{"message":"You have reached your specified API usage limits."}}', { kind: 'key' }],
  [403, '{"code":"No permission","error":"Your team has used all available credits"}', { kind: 'key' }],
  [403, '{"error":"Content violates usage guidelines. API key ID: 1f0e, Model: m"}', undefined],
  [403, '{"error":{"type":"permission_error","message":"Your API key may not use this"}}', { kind: 'key' }],
  [403, '{"error":{"message":"Flagged by moderation","metadata":{"input":"the key to"}}}', undefined],
  [403, '{"error":{"code":403,"message":"Flagged for violence. No credits were charged."}}', undefined],
  [403, '{"error":{"code":403,"message":"Insufficient credits"}}', { kind: 'key' }],
  [403, '{"error":{"message":"Country, region, or territory not supported"}}', { kind: 'key' }],
  [403, '{"error":{"type":"forbidden","message":"Request not allowed"}}', { kind: 'key' }],
  [
    400,
    '[{"error":{"code":400,"message":"User location is not supported for the API use."}}]',
    { kind: 'key' },
  ],
  [403, '<html>key</html>', undefined],
  [400, '{"error":"Your key"}', undefined],
])('%i %s', async (status, body, expected) => {
  expect(await refusal(status, body)).toEqual(expected);
});
