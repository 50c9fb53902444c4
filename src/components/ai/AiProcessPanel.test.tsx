import { QueryClientProvider } from '@tanstack/react-query';
import { fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { eventStream, serve } from '../../../tests/page/serve';
import { createQueryClient } from '../../lib/client/query-client';
import { initI18n } from '../../lib/text/i18n';
import { AiProcessPanel } from './AiProcessPanel';

vi.mock('../../lib/client/event-bus');
initI18n();

afterEach(() => {
  vi.unstubAllGlobals();
});

it('stops the batch from the takeover question, also one that another page started', async () => {
  const { response, send } = eventStream();
  let isRunning = true;
  serve({
    'GET /api/ai/batch/status': () => (isRunning ? { running: true, pendingPaths: [] } : { running: false }),
    'GET /api/ai/batch/events': () => response,
    'POST /api/ai/batch/stop': () => {
      isRunning = false;
      send({ status: 'batch_done' });
      return {};
    },
    '*': () => ({}),
  });
  render(
    <QueryClientProvider client={createQueryClient()}>
      <AiProcessPanel />
    </QueryClientProvider>,
  );
  send({ status: 'error', needsConsent: true, batchId: 'b1', error: 'Take over?' });
  await screen.findByText('Take over?');
  fireEvent.click(screen.getByRole('button', { name: 'Stop' }));
  await waitFor(() => expect(screen.queryByText('Take over?')).toBeNull());
  expect(isRunning).toBe(false);
});
