import { fireEvent, render, screen, within } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import type { ScheduleStatus } from '../../../../common/jobs/schedule';
import { type Route, serve } from '../../../../tests/page/serve';
import { inPage } from '../../../../tests/page/test-page';
import type { ScheduleRow } from '../../../lib/agencies/schedule-rules';
import { ScheduleGroupRow } from './ScheduleGroupRow';

it('gives a new time only to what has not been sent', async () => {
  const move = vi.fn<Route>(() => ({
    success: true,
    moved: [{ filePath: '/p/waits.jpg', agency: 'adobe' }],
  }));
  serve({ 'PATCH /api/schedule': move, '*': () => ({}) });
  const at = '2037-03-07 09:00';
  const row = (name: string, status: ScheduleStatus): ScheduleRow => ({
    file_path: `/p/${name}.jpg`,
    agency: 'adobe',
    scheduled_at: at,
    status,
    last_error: null,
    created_at: at,
    updated_at: at,
  });
  const rows = [row('sent', 'done'), row('waits', 'pending')];
  const keys = rows.map(({ file_path }) => ({ filePath: file_path, agency: 'adobe' as const }));
  const look = { section: 'upcoming', now: at, autoRunAi: false } as const;
  const group = { agency: 'adobe', date: '2037-03-07', rows, keys } as const;
  render(<ScheduleGroupRow group={group} isDone={false} look={look} />, { wrapper: inPage().wrapper });
  fireEvent.click(screen.getByRole('button', { name: 'Reschedule' }));
  fireEvent.click(within(screen.getByRole('dialog')).getByRole('button', { name: 'Reschedule' }));
  await vi.waitFor(() => expect(move).toHaveBeenCalledOnce());
  expect(move.mock.calls[0]?.[0]).toMatchObject({ keys: [{ filePath: '/p/waits.jpg' }] });
});
