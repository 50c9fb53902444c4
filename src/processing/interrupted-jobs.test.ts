import { act } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { InterruptedJob } from '../../common/jobs/jobs';
import { refuse, serve } from '../../tests/page/serve';
import { serveEvents } from '../../tests/page/server-events';
import { inPage } from '../../tests/page/test-page';
import { useInterruptedJobs } from './interrupted-jobs';

afterEach(() => vi.unstubAllGlobals());

it('asks about the jobs that a restart has cut short, also on a page that stayed open, until one of them answers', async () => {
  const events = serveEvents();
  let jobs: Partial<InterruptedJob>[] = [];
  serve({ 'GET /api/jobs/interrupted': () => ({ jobs }) });
  const { result } = inPage().render(() => useInterruptedJobs());
  await act(async () => events.connect());
  expect(result.current.jobs).toEqual([]);

  jobs = [{ id: 'cut-short' }];
  events.breakOff();
  act(() => events.connect());
  await vi.waitFor(() => expect(result.current.jobs).toEqual(jobs));

  // Another page answers.
  jobs = [];
  events.tell('jobs', {});
  await vi.waitFor(() => expect(result.current.jobs).toEqual([]));
});

it('goes on asking when the server could not carry out the answer', async () => {
  const jobs = [{ id: 'cut-short' }];
  const error = { code: 'internal.unhandled', message: 'database or disk is full' };
  serve({
    'GET /api/jobs/interrupted': () => ({ jobs }),
    'POST /api/jobs/interrupted/discard': () => refuse(500, error),
  });
  const { result } = inPage().render(() => useInterruptedJobs());
  await vi.waitFor(() => expect(result.current.jobs).toEqual(jobs));
  await act(() => expect(result.current.discard()).rejects.toThrow(error.message));
  expect(result.current.jobs).toEqual(jobs);
});
