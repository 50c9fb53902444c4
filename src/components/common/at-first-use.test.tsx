import { fireEvent, render, screen } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { initI18n } from '../../lib/text/i18n';
import { AppToaster } from '../shell/AppToaster';
import { RootErrorBoundary } from '../shell/RootErrorBoundary';
import { atFirstUse } from './at-first-use';

it('waits for its code only the first time that it is shown', async () => {
  const load = vi.fn(async () => ({ name }: { name: string }) => <p>{name}</p>);
  const Name = atFirstUse(load, 'waiting');
  expect(load).not.toHaveBeenCalled();

  expect(render(<Name name="first" />).container.textContent).toBe('waiting');
  await screen.findByText('first');
  expect(render(<Name name="second" />).container.textContent).toBe('second');
});

it('keeps the screen and what was typed when code cannot be fetched, says so, and asks again', async () => {
  initI18n();
  const failure = new TypeError('Failed to fetch');
  const load = vi.fn(async () => () => <p>report</p>);
  load.mockRejectedValueOnce(failure).mockRejectedValueOnce(failure);
  const Report = atFirstUse(load, 'waiting');
  const page = (showsReport: boolean) => (
    <RootErrorBoundary onError={() => {}}>
      <input />
      {showsReport && <Report />}
      <AppToaster />
    </RootErrorBoundary>
  );
  const { rerender } = render(page(false));
  fireEvent.change(screen.getByRole('textbox'), { target: { value: 'Beach' } });
  rerender(page(true));
  await screen.findByText(/could not be loaded/);
  screen.getByDisplayValue('Beach');
  await vi.waitFor(() => expect(screen.queryByText('waiting')).toBeNull(), 60_000);

  rerender(page(false));
  rerender(page(true));
  await screen.findByText('report');
});
