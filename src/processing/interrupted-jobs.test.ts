import { act } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import type { InterruptedJob } from '../../common/jobs/jobs';
import { serve } from '../../tests/page/serve';
import { inPage } from '../../tests/page/test-page';
import { useInterruptedJobs } from './interrupted-jobs';

let source: FakeSource;
class FakeSource {
  onopen = () => {};
  onerror = () => {};
  onmessage = (_: { data: string }) => {};
  constructor() {
    source = this;
  }
}

afterEach(() => vi.unstubAllGlobals());

it('asks about the jobs that a restart has cut short, also on a page that stayed open, until one of them answers', async () => {
  vi.stubGlobal('EventSource', FakeSource);
  let jobs: Partial<InterruptedJob>[] = [];
  serve({ 'GET /api/jobs/interrupted': () => ({ jobs }) });
  const { result } = inPage().render(() => useInterruptedJobs());
  await act(async () => source.onopen());
  expect(result.current.jobs).toEqual([]);

  jobs = [{ id: 'cut-short' }];
  source.onerror();
  act(() => source.onopen());
  await vi.waitFor(() => expect(result.current.jobs).toEqual(jobs));

  // Another page answers.
  jobs = [];
  source.onmessage({ data: JSON.stringify({ channel: 'jobs', payload: {} }) });
  await vi.waitFor(() => expect(result.current.jobs).toEqual([]));
});
