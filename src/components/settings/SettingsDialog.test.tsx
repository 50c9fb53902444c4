import { QueryClientProvider } from '@tanstack/react-query';
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { serve } from '../../../tests/page/serve';
import { createQueryClient } from '../../lib/client/query-client';
import { SETTINGS_CACHE_KEY } from '../../lib/settings/settings';
import { isAutoUpdateCheckOn } from '../../lib/shell/update-feed';
import { initI18n } from '../../lib/text/i18n';
import { SettingsDialog } from './SettingsDialog';
import { SettingsHost } from './SettingsHost';

initI18n();

/** What the server has stored, secrets included. */
let stored: Record<string, string>;
let writes: string[];

function answer(body: Record<string, unknown>, { pathname: path }: URL, { method }: RequestInit): Response {
  const key = path.replace('/api/settings/', '');
  if (method === 'PUT') {
    stored[key] = body.value as string;
    writes.push(`${key}=${stored[key]}`);
  }
  if (key === 'remotePassword/reveal') return Response.json({ value: stored.remotePassword });
  if (path !== '/api/settings') return Response.json({ lanIps: [], configured: false, lines: '' });
  return Response.json({ ...stored, remotePassword: stored.remotePassword && '••••••' });
}

beforeEach(() => {
  stored = {
    remotePort: '5123',
    httpsEnabled: '1',
    remoteAccess: '0',
    remotePassword: '',
    remoteAuthEnabled: '0',
  };
  writes = [];
  // What an earlier visit left here is older than the last restart.
  localStorage.setItem(SETTINGS_CACHE_KEY, JSON.stringify({ ...stored, httpsEnabled: '0' }));
  serve({ '*': answer });
});

afterEach(() => vi.unstubAllGlobals());

async function openSettings(section: string) {
  render(
    <QueryClientProvider client={createQueryClient()}>
      <SettingsHost />
    </QueryClientProvider>,
  );
  await waitFor(() =>
    expect(JSON.parse(localStorage.getItem(SETTINGS_CACHE_KEY)!)).toMatchObject({ httpsEnabled: '1' }),
  );
  await reopen();
  fireEvent.click(screen.getByRole('button', { name: section }));
  await act(vi.dynamicImportSettled);
  return userEvent.setup();
}

async function reopen() {
  fireEvent(window, new CustomEvent('cvo:open-settings'));
  await screen.findByText('Settings are saved automatically');
}

const restartQuestion = () => screen.queryByText('Restart now to apply your changes?');

it('asks for a restart when the server runs on other values than the stored ones, and only then', async () => {
  const user = await openSettings('Server');
  await user.keyboard('{Escape}');
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  expect(restartQuestion()).toBeNull();

  await reopen();
  const port = () => screen.getByRole('textbox', { name: 'Port' });
  await user.clear(port());
  for (const text of ['70000', '6000']) {
    await user.type(port(), text);
    screen.getByText(/^A whole number from 1 to 65535/);
    await user.clear(port());
  }
  // The dialog closes in the middle of the typing.
  await user.type(port(), '6001{Escape}');
  await waitFor(() => expect(restartQuestion()).not.toBeNull());
  // Who pauses before typing goes back to the usual port meanwhile.
  expect(writes.filter((write) => write !== 'remotePort=')).toEqual(['remotePort=6001']);
  await user.click(screen.getByRole('button', { name: 'Cancel' }));

  await reopen();
  await user.clear(port());
  await user.type(port(), '5123{Escape}');
  await waitFor(() => expect(stored.remotePort).toBe('5123'));
  expect(restartQuestion()).toBeNull();
});

it('takes a new password as a whole, and never leaves the door open behind the switch', async () => {
  const user = await openSettings('Server');
  const field = screen.getByLabelText<HTMLInputElement>('Password');
  const required = screen.getByRole('switch', { name: 'Require password' });
  await user.click(required);
  expect(document.activeElement).toBe(field);

  await user.type(field, 'sun');
  expect(writes).toEqual([]);
  await user.type(field, 'shine');
  await user.click(required);
  await waitFor(() => expect(field.value).toBe('••••••'));
  expect(writes).toEqual(['remotePassword=sunshine', 'remoteAuthEnabled=1']);

  const edits: [selection: number, keys: string, password: string][] = [
    [6, '{Backspace}new', 'new'],
    [0, 'front', 'front'],
    [3, '{Backspace}{Backspace}', 'front'],
  ];
  for (const [at, keys, password] of edits) {
    await user.type(field, `${keys}{Enter}`, { initialSelectionStart: at, initialSelectionEnd: at });
    await waitFor(() => expect(field.value).toBe('••••••'));
    expect(stored.remotePassword).toBe(password);
  }
});

it('keeps the stored password when one of its bullets is deleted, and drops it with the last', async () => {
  stored.remotePassword = 'sunshine';
  const user = await openSettings('Server');
  const field = screen.getByLabelText<HTMLInputElement>('Password');
  act(() => field.focus());
  await user.keyboard('{Backspace}{Tab}');
  expect([field.value, writes]).toEqual(['••••••', []]);

  await user.click(screen.getByRole('button', { name: 'Show password' }));
  await waitFor(() => expect([field.type, field.value]).toEqual(['text', 'sunshine']));
  await user.type(field, '!{Enter}');
  await waitFor(() => expect([field.value, stored.remotePassword]).toEqual(['sunshine!', 'sunshine!']));

  await user.click(screen.getByRole('button', { name: 'Hide password' }));
  await user.type(field, '{Backspace>6/}{Enter}');
  await waitFor(() => expect(stored.remotePassword).toBe(''));
});

it('shows the advanced sections after five clicks in a row with Ctrl or Cmd, until it is closed', async () => {
  await openSettings('Appearance');
  const title = () => screen.getByRole('button', { name: 'Settings' });
  const developer = () => screen.queryByRole('button', { name: 'Developer' });
  const click = (times: number, keys = {}) => {
    for (let at = 0; at < times; at++) fireEvent.click(title(), keys);
  };
  click(4, { ctrlKey: true });
  click(1);
  click(4, { metaKey: true });
  expect(developer()).toBeNull();
  click(1, { ctrlKey: true });
  fireEvent.click(developer()!);
  await screen.findByText('Enable debug logging');

  fireEvent.keyDown(title(), { key: 'Escape' });
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  await reopen();
  expect(developer()).toBeNull();
  expect(screen.getByRole('button', { name: 'General' }).getAttribute('aria-current')).toBe('page');
});

it('switches off the check for updates at the start', async () => {
  vi.stubGlobal('desktopAPI', { fetchUpdateJson: async () => null });
  const user = await openSettings('General');
  await user.click(screen.getByRole('switch', { name: 'Automatically check for updates' }));
  expect(isAutoUpdateCheckOn()).toBe(false);
});

it('opens at the section that it is given, whichever was shown last', () => {
  const client = createQueryClient();
  const dialog = (open: boolean, initialSection?: 'credentials') => (
    <QueryClientProvider client={client}>
      <SettingsDialog open={open} onOpenChange={vi.fn()} initialSection={initialSection} />
    </QueryClientProvider>
  );
  const shown = () => screen.getByRole('button', { current: 'page' }).textContent;
  const { rerender } = render(dialog(true));
  expect(shown()).toBe('General');
  rerender(dialog(false));
  rerender(dialog(true, 'credentials'));
  expect(shown()).toMatch(/Credentials/);
});
