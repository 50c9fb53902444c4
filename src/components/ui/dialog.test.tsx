import { fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { type ReactElement, useState } from 'react';
import { expect, it, vi } from 'vitest';
import { initI18n } from '../../lib/text/i18n';
import { Dialog } from './dialog';
import { ContextMenu, DropdownMenu, MenuItem } from './menu';

initI18n();

function Page(): ReactElement {
  const [isOpen, setOpen] = useState(false);
  const entry = <MenuItem onSelect={() => setOpen(true)}>Rename</MenuItem>;
  return (
    <>
      <DropdownMenu trigger={<button type="button">Menu</button>}>{entry}</DropdownMenu>
      <ContextMenu trigger={<button type="button">Photo</button>}>{entry}</ContextMenu>
      <Dialog open={isOpen} onClose={() => setOpen(false)} title="New name" />
    </>
  );
}

it.each([
  ['Menu', 'under a button', (button: HTMLElement) => userEvent.click(button)],
  ['Photo', 'at the pointer', async (button: HTMLElement) => fireEvent.contextMenu(button)],
])('gives the focus back to "%s" when it was opened from a menu %s', async (name, _, openMenu) => {
  render(<Page />);
  const button = screen.getByRole('button', { name });
  button.focus();
  await openMenu(button);
  await userEvent.click(await screen.findByRole('menuitem'));
  await screen.findByRole('dialog');
  await userEvent.keyboard('{Escape}');
  await waitFor(() => expect(document.activeElement).toBe(button));
});

it.each([
  ['of a mouse', 'mouse', { detail: 2 }, { detail: 1, clientX: 100, clientY: 200 }],
  [
    'of a finger',
    'touch',
    { detail: 1, clientX: 130, clientY: 210 },
    { detail: 1, clientX: 100, clientY: 241 },
  ],
  ['of a finger before a key', 'touch', { detail: 1, clientX: 100, clientY: 200 }, { detail: 0 }],
])(
  'keeps the second click %s, whose first one closed it, from what lies under it',
  async (_, pointerType, second, other) => {
    const onPhoto = vi.fn();
    const page = (isOpen: boolean) => (
      <>
        <button type="button" onClick={onPhoto}>
          Photo
        </button>
        <Dialog open={isOpen} onClose={() => undefined} title="Submit?" />
      </>
    );
    const { rerender } = render(page(true));
    fireEvent.pointerDown(screen.getByRole('dialog'), { pointerType, clientX: 100, clientY: 200 });
    rerender(page(false));
    const photo = screen.getByText('Photo');
    fireEvent.click(photo, second);
    expect(onPhoto).not.toHaveBeenCalled();
    fireEvent.click(photo, other);
    expect(onPhoto).toHaveBeenCalledOnce();
  },
);
