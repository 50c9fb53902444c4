import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { AdobeBatchExecutor } from './executor';
import { pollAdobeIngestReadiness } from './readiness';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const answered = (status: number, body: unknown) =>
  Promise.resolve({ kind: 'ok' as const, response: { status, text: JSON.stringify(body) } });

it('sends the CSV again soon after the portal has refused one', async () => {
  const posts = [429, 200];
  let isApplied = false;
  const entry = () => ({
    id: 1,
    uuid: 'u1',
    originalName: 'pier.jpg',
    status: isApplied ? 'state_data_complete' : 'state_uploaded',
  });
  const exec: AdobeBatchExecutor = {
    ensureCleared: vi.fn(),
    del: vi.fn(),
    get: (url) =>
      url.endsWith('/csv/status')
        ? answered(200, { status: isApplied ? 'done' : 'none' })
        : answered(200, { content: [entry()], contentMeta: { contentPages: 1 } }),
    post() {
      const status = posts.shift() ?? 200;
      isApplied = status === 200;
      return answered(status, {});
    },
  };
  const file = { deliveredName: 'pier.jpg', title: 'Pier', keywords: ['pier'], category: 'Travel' };
  const files = [{ ...file, modelRelease: false, adobeReleaseTitles: [] }];

  const outcome = pollAdobeIngestReadiness({ exec, files });
  await vi.advanceTimersByTimeAsync(20_000);
  expect(await Promise.race([outcome, 'still waiting'])).toMatchObject({ kind: 'ready' });
});
