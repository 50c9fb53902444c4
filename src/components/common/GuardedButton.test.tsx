import { fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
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

function Days() {
  const [days, setDays] = useState(['Monday', 'Tuesday', 'Wednesday']);
  return days.map((day) => (
    <GuardedButton key={day} onClick={() => setDays(days.filter((other) => other !== day))}>
      {day}
    </GuardedButton>
  ));
}

it('keeps the rest of a double click from the button that comes up in its place', () => {
  render(<Days />);
  const shown = () => screen.getAllByRole('button').map(({ textContent }) => textContent);
  const pressFirst = (detail: number) => fireEvent.click(screen.getAllByRole('button')[0]!, { detail });
  pressFirst(1);
  pressFirst(2);
  expect(shown()).toEqual(['Tuesday', 'Wednesday']);
  // After the mouse has moved the browser counts anew.
  pressFirst(1);
  expect(shown()).toEqual(['Wednesday']);
});
