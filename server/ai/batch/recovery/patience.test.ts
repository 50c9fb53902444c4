import { afterEach, expect, test, vi } from 'vitest';
import { ModelHttpError } from '../../providers/model-request';
import { createPatience } from './patience';

afterEach(() => void vi.useRealTimers());

test('"try again in 1 s", said again and again, is believed once', async () => {
  vi.useFakeTimers();
  const started = Date.now();
  const patience = createPatience(new AbortController().signal);
  const ask = async () => {
    const answer = patience(new ModelHttpError('OpenAI', 429, '', '1'));
    await vi.runAllTimersAsync();
    return [await answer, (Date.now() - started) / 1000];
  };
  expect([await ask(), await ask(), await ask(), await ask()]).toEqual([
    ['retry', 1],
    ['retry', 21],
    ['retry', 41],
    ['refused', 41],
  ]);
});
