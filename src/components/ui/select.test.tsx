import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { type ReactElement, useState } from 'react';
import { expect, it } from 'vitest';
import { Select } from './select';

const OPTIONS = [
  { value: '', label: 'All' },
  { group: 'Nature', options: [{ value: 'animals', label: 'Animals' }] },
  { group: 'People', options: [{ value: 'sports', label: 'Sports' }] },
];

function Category(): ReactElement {
  const [value, setValue] = useState('animals');
  return <Select label="Category" value={value} onValueChange={setValue} options={OPTIONS} />;
}

it('shows the choice while it is closed, and letters change it there', async () => {
  const user = userEvent.setup();
  render(<Category />);
  const list = screen.getByRole('combobox', { name: 'Category' });
  expect(list.textContent).toBe('Animals');
  await user.tab();
  await user.keyboard('s');
  expect(list.textContent).toBe('Sports');
  expect(screen.queryByRole('listbox')).toBeNull();
});
