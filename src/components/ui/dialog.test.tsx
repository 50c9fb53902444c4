import { act, fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { type ReactElement, useState } from 'react';
import { expect, it, onTestFinished, vi } from 'vitest';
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

it('takes no button press from somebody who types on, but gives them its field', async () => {
  const onAnswer = vi.fn();
  const answer = (
    <button type="button" onClick={onAnswer}>
      Cancel
    </button>
  );
  const page = (open: number) => (
    <>
      <input aria-label="Title" />
      {[1, 2].map((at) => (
        <Dialog
          key={at}
          open={open >= at}
          closeButton={false}
          onClose={() => undefined}
          title={`Question ${at}`}
        >
          {answer}
        </Dialog>
      ))}
      <Dialog open={open === 3} closeButton={false} onClose={() => undefined} title="Sign in">
        <input aria-label="Password" />
        {answer}
      </Dialog>
    </>
  );
  const { rerender } = render(page(0));
  await userEvent.type(screen.getByLabelText('Title'), 'Harbour');
  for (const open of [1, 2, 3]) {
    rerender(page(open));
    await userEvent.keyboard(' {Enter}');
  }
  expect(onAnswer).not.toHaveBeenCalled();
  expect(document.activeElement).toBe(screen.getByLabelText('Password'));
});

it.each([
  [
    'of a mouse',
    'mouse',
    { detail: 2, clientX: 100, clientY: 200 },
    { detail: 1, clientX: 100, clientY: 200 },
  ],
  [
    'of a mouse that goes on elsewhere',
    'mouse',
    { detail: 2, clientX: 102, clientY: 200 },
    { detail: 2, clientX: 120, clientY: 200 },
  ],
  [
    'of a mouse that slips',
    'mouse',
    { detail: 1, clientX: 103, clientY: 200 },
    { detail: 1, clientX: 120, clientY: 200 },
  ],
  [
    'of a finger',
    'touch',
    { detail: 1, clientX: 120, clientY: 220 },
    { detail: 1, clientX: 100, clientY: 232 },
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
    const press = (place: MouseEventInit) => {
      const photo = screen.getByText('Photo');
      if (place.detail) fireEvent.pointerDown(photo, { pointerType, ...place });
      fireEvent.click(photo, place);
    };
    press(second);
    expect(onPhoto).not.toHaveBeenCalled();
    press(other);
    expect(onPhoto).toHaveBeenCalledOnce();
  },
);

it('hears a click beside the last one when a key has closed the dialog in between', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const onPhoto = vi.fn();
  const page = (isOpen: boolean) => (
    <>
      <button type="button" onClick={onPhoto}>
        Photo
      </button>
      <Dialog open={isOpen} onClose={() => undefined} title="Delete?" />
    </>
  );
  const press = (clientX: number) => {
    const photo = screen.getByText('Photo');
    fireEvent.pointerDown(photo, { pointerType: 'mouse', clientX });
    fireEvent.click(photo, { detail: 1, clientX });
  };
  const { rerender } = render(page(false));
  press(100);
  rerender(page(true));
  vi.advanceTimersByTime(1000);
  rerender(page(false));
  press(105);
  expect(onPhoto).toHaveBeenCalledTimes(2);
});

it('hears a button again at once after a tap elsewhere', () => {
  const onTools = vi.fn();
  const page = (isOpen: boolean) => (
    <>
      <button type="button" onClick={onTools}>
        Tools
      </button>
      <Dialog open={isOpen} onClose={() => undefined} title="Tools">
        <button type="button">Download</button>
      </Dialog>
    </>
  );
  const { rerender } = render(page(false));
  const tap = (name: string, clientX: number) => {
    const button = screen.getByText(name, { selector: 'button' });
    fireEvent.pointerDown(button, { pointerType: 'touch', clientX });
    fireEvent.click(button, { detail: 1, clientX });
  };
  tap('Tools', 100);
  rerender(page(true));
  tap('Download', 300);
  rerender(page(false));
  tap('Tools', 100);
  expect(onTools).toHaveBeenCalledTimes(2);
});

it.each([
  ['mouse', 2],
  ['touch', 1],
])(
  'stays open when its opener was pressed twice (%s), and also at the next key',
  async (pointerType, detail) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const onClose = vi.fn();
    const page = (isOpen: boolean) => (
      <Dialog open={isOpen} onClose={onClose} title="New server">
        <button type="button">Encrypted</button>
      </Dialog>
    );
    const pass = (time: number) => act(() => vi.advanceTimersByTimeAsync(time));
    const press = (target: Element, detail: number) => {
      const place = { clientX: 100, clientY: 200 };
      fireEvent.pointerDown(target, { pointerType, button: 0, ...place });
      fireEvent.click(target, { detail, ...place });
      return pass(100);
    };
    const { rerender } = render(page(false));
    await press(document.body, 1);
    rerender(page(true));
    await pass(100);
    const beside = document.querySelector('.dialog-overlay')!;
    await press(beside, detail);
    await pass(500);
    fireEvent.click(screen.getByText('Encrypted'), { detail: 0 });
    await pass(100);
    // As the list of a password manager, which lies over the page.
    await press(document.body, 1);
    expect(onClose).not.toHaveBeenCalled();
    await press(beside, 1);
    expect(onClose).toHaveBeenCalledOnce();
  },
);
