import { render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { type ReactElement, useState } from 'react';
import { expect, it } from 'vitest';
import { initI18n } from '../../lib/text/i18n';
import { Dialog } from './dialog';
import { Tooltip } from './tooltip';

initI18n();

function Page(): ReactElement {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <button type="button">Before</button>
      <Tooltip content="Opens the settings">
        <button type="button" onClick={() => setOpen(true)}>
          Settings
        </button>
      </Tooltip>
      <Dialog open={isOpen} onClose={() => setOpen(false)} title="All of them" />
    </>
  );
}

it('comes up for the keyboard, and not when a dialog gives the focus back', async () => {
  const user = userEvent.setup();
  render(<Page />);
  await user.tab();
  await user.tab();
  await screen.findByRole('tooltip');

  await user.keyboard('{Enter}');
  await screen.findByRole('dialog');
  await user.keyboard('{Escape}');
  await waitFor(() => expect(document.activeElement).toBe(screen.getByText('Settings')));
  expect(screen.queryByRole('tooltip')).toBeNull();
});
