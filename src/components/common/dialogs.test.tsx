import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test, vi } from 'vitest';
import { initI18n } from '../../lib/text/i18n';
import { ConfirmDialog, type ConfirmDialogProps } from './ConfirmDialog';
import { PromptDialog } from './PromptDialog';

initI18n();

function confirmDialog(props: Partial<ConfirmDialogProps>) {
  return <ConfirmDialog open title="Clear?" onConfirm={vi.fn()} onCancel={vi.fn()} {...props} />;
}

const confirmButton = () => screen.getByRole<HTMLButtonElement>('button', { name: 'Confirm' });

test('the confirm button works only with exactly the required word, typed anew each time', async () => {
  const user = userEvent.setup();
  const onConfirm = vi.fn();
  const props = { requireTypedConfirmation: 'Clear', onConfirm };
  const { rerender } = render(confirmDialog(props));
  const field = screen.getByPlaceholderText('Type "Clear" to confirm');
  expect(document.activeElement).toBe(field);

  for (const word of ['clear', 'Clear ']) {
    await user.clear(field);
    await user.type(field, word);
    expect(confirmButton().disabled).toBe(true);
  }
  await user.clear(field);
  await user.type(field, 'Clear{Enter}');
  expect(onConfirm).not.toHaveBeenCalled();
  await user.click(confirmButton());
  expect(onConfirm).toHaveBeenCalledOnce();

  rerender(confirmDialog({ ...props, open: false }));
  rerender(confirmDialog(props));
  expect(confirmButton().disabled).toBe(true);
});

test('a hasty Enter cancels, and no key reaches the page behind', async () => {
  const user = userEvent.setup();
  const [onConfirm, onCancel, onPageKey] = [vi.fn(), vi.fn(), vi.fn()];
  window.addEventListener('keydown', onPageKey);
  render(
    // biome-ignore lint/a11y/noStaticElementInteractions: stands for a screen with shortcuts
    <div onKeyDown={onPageKey}>{confirmDialog({ defaultToCancel: true, onConfirm, onCancel })}</div>,
  );
  await user.keyboard('{Delete}{Enter}');
  window.removeEventListener('keydown', onPageKey);

  expect(onCancel).toHaveBeenCalledOnce();
  expect(onConfirm).not.toHaveBeenCalled();
  expect(onPageKey).not.toHaveBeenCalled();
});

test('without a cancel button Escape still cancels, and only that', async () => {
  const [onCancel, onPageKey] = [vi.fn(), vi.fn()];
  render(confirmDialog({ hideCancel: true, onCancel }));
  expect(screen.getAllByRole('button')).toEqual([confirmButton()]);
  window.addEventListener('keydown', onPageKey);
  await userEvent.keyboard('{Escape}');
  window.removeEventListener('keydown', onPageKey);
  expect(onCancel).toHaveBeenCalledOnce();
  expect(onPageKey).not.toHaveBeenCalled();
});

test('a prompt selects its default text and answers with the trimmed one', async () => {
  const user = userEvent.setup();
  const onConfirm = vi.fn();
  render(
    <PromptDialog open title="Name" defaultValue="New folder" onConfirm={onConfirm} onCancel={vi.fn()} />,
  );
  const field = screen.getByRole<HTMLInputElement>('textbox');
  const selected = () => field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
  await vi.waitFor(() => expect(selected()).toBe('New folder'), 60_000);

  await user.keyboard('   {Enter}');
  expect(onConfirm).not.toHaveBeenCalled();
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'OK' }).disabled).toBe(true);
  await user.keyboard('Sea  {Enter}');
  expect(onConfirm).toHaveBeenCalledExactlyOnceWith('Sea');
});

test('Enter on Cancel cancels a prompt', async () => {
  const user = userEvent.setup();
  const [onConfirm, onCancel] = [vi.fn(), vi.fn()];
  render(<PromptDialog open title="Name" defaultValue="a" onConfirm={onConfirm} onCancel={onCancel} />);
  screen.getByRole('button', { name: 'Cancel' }).focus();
  await user.keyboard('{Enter}');
  expect(onCancel).toHaveBeenCalledOnce();
  expect(onConfirm).not.toHaveBeenCalled();
});

test('a prompt follows a default that changes while it is open', () => {
  const prompt = (defaultValue: string) => (
    <PromptDialog open title="Name" defaultValue={defaultValue} onConfirm={vi.fn()} onCancel={vi.fn()} />
  );
  render(prompt('May')).rerender(prompt('June'));
  expect(screen.getByRole<HTMLInputElement>('textbox').value).toBe('June');
});
