import { fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { type ReactElement, useState } from 'react';
import { expect, it, vi } from 'vitest';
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

it('keeps the rest of a double click on a choice from what lies under the list', () => {
  const onFolder = vi.fn();
  render(
    <>
      <Category />
      <button type="button" onClick={onFolder}>
        Folder
      </button>
    </>,
  );
  fireEvent.keyDown(screen.getByRole('combobox'), { key: 'Enter' });
  fireEvent.keyDown(screen.getByRole('option', { name: 'Sports' }), { key: 'Enter' });
  fireEvent.click(screen.getByText('Folder'), { detail: 2 });
  expect(onFolder).not.toHaveBeenCalled();
});
