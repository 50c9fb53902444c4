import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, it } from 'vitest';
import { GuardedButton } from './GuardedButton';

it('leaves the keyboard in its tab while it rests', async () => {
  render(<GuardedButton>Submit</GuardedButton>, {
    wrapper: ({ children }) => (
      <div role="tabpanel" tabIndex={-1}>
        {children}
      </div>
    ),
  });
  await userEvent.click(screen.getByRole('button'));
  expect(document.activeElement).toBe(screen.getByRole('tabpanel'));
});
