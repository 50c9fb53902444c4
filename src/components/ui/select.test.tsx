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

it.each(['Sports', 'Animals'])(
  'keeps the rest of a double click on "%s" from what lies under the list',
  async (choice) => {
    const onFolder = vi.fn();
    render(
      <>
        <Category />
        <button type="button" onClick={onFolder}>
          Folder
        </button>
      </>,
    );
    const pressFolder = () => fireEvent.click(screen.getByText('Folder'), { detail: 2 });
    // Until the choice of the last test is forgotten.
    await vi.waitUntil(() => pressFolder() && onFolder.mock.calls.length > 0);
    fireEvent.keyDown(screen.getByRole('combobox'), { key: 'Enter' });
    const option = screen.getByRole('option', { name: choice });
    fireEvent.pointerDown(option, { pointerType: 'mouse' });
    fireEvent.pointerUp(option, { pointerType: 'mouse' });
    expect(screen.queryByRole('listbox')).toBeNull();
    pressFolder();
    expect(onFolder).toHaveBeenCalledOnce();
  },
);
