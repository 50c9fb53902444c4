import { act } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { InterruptedJob } from '../../common/jobs/jobs';
import { serve } from '../../tests/page/serve';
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
