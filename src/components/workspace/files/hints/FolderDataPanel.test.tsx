/*
 * Checks how the folder hints panel loads, saves and copies values, against a small server kept in
 * memory. `stored` holds the values of each folder, `calls` and `arrived` record the writes, and
 * `isAway` and `gate` make the server fail or wait. The tests type into the panel, change folders
 * through the function that `openPanel` returns, and call `flushPendingSettingWrites` where a save
 * must not be left to its own delay.
 */
import { QueryClientProvider } from '@tanstack/react-query';
import { render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { FolderData } from '../../../../../common/library/records';
import { serve } from '../../../../../tests/page/serve';
import { flushPendingSettingWrites } from '../../../../lib/client/pending-writes';
import { createQueryClient } from '../../../../lib/client/query-client';
import { initI18n } from '../../../../lib/text/i18n';
import { FolderDataPanel } from './FolderDataPanel';

initI18n();

const HINTS =
  'prefix description keywords location category category2 gps-enabled gps-location gps-keywords gps-coords ' +
  'gps-location-zoom gps-keywords-zoom shoot-date shoot-date-auto illustration';
/**
 * A read answers with every key, empty where nothing is stored. With only keywords stored as
 * "kept", all the other fields come back as empty text and not as undefined.
 */
const NO_HINTS = Object.fromEntries(HINTS.split(' ').map((key) => [key, '']));

/** Stands in for the folders' files. Values are trimmed as the server does it. */
let stored: Record<string, Partial<FolderData>>;
/**
 * Each entry is the method, the rest of the address and the folder. A plain save has no rest,
 * which leaves two blanks in "PUT  /apply".
 */
let calls: string[];
/** The keywords of each save that arrived. */
let arrived: string[];
/**
 * While true, reads and writes of folder data both fail with a message, and the writes do not show
 * up in `calls`.
 */
let isAway: boolean;
/** While set, writes wait for it. */
let gate: Promise<void> | undefined;

beforeEach(() => {
  stored = {};
  calls = [];
  arrived = [];
  isAway = false;
  gate = undefined;
  serve({
    '*': async (body, { pathname, searchParams }, { method = 'GET' }) => {
      if (!pathname.startsWith('/api/folder-data')) return Response.json({});
      if (isAway) return Response.json({ error: { message: 'The drive sleeps' } }, { status: 500 });
      const { path: sentPath, ...values } = body;
      // Writes name their folder in the body, reads in the query.
      const path = String(sentPath ?? searchParams.get('path'));
      // Noted before the wait at the gate, so a test can see that a save has begun while it is
      // still held up.
      if (method !== 'GET') calls.push(`${method} ${pathname.slice('/api/folder-data'.length)} ${path}`);
      if (method === 'PUT') {
        await gate;
        // Kept as sent, before trimming, so the tests can see a blank at the end.
        arrived.push(String(values.keywords));
        const trimmed = Object.entries(values).map(([key, value]) => [key, String(value).trim()]);
        // Replaces the whole record. Whatever a save leaves out is lost, which is how the tests
        // notice a client that sends too little.
        stored[path] = Object.fromEntries(trimmed);
      }
      return Response.json({ ...NO_HINTS, ...stored[path] });
    },
  });
});

afterEach(() => vi.unstubAllGlobals());

/**
 * Begins without a folder and returns a function that shows one. Every call renders again with the
 * same query client, so changing folders here keeps what the client has cached, as in the running
 * program.
 */
function openPanel() {
  const queryClient = createQueryClient();
  // Without this a failed read would be tried again before the panel showed the error.
  queryClient.setDefaultOptions({ queries: { retry: false, retryDelay: 0 } });
  const panel = (folder: string | null) => (
    <QueryClientProvider client={queryClient}>
      <FolderDataPanel folderPath={folder} selectedFilePath={null} />
    </QueryClientProvider>
  );
  const { rerender } = render(panel(null));
  return (folder: string | null) => rerender(panel(folder));
}

/**
 * Waits for the field, which is on the page only after the folder's values have been read.
 */
const keywords = () => screen.findByLabelText<HTMLTextAreaElement>('Keywords');

test('what was typed is saved when another folder is opened at once, and nothing else is touched', async () => {
  const user = userEvent.setup();
  const showFolder = openPanel();
  stored['/a'] = { location: 'Lisbon', 'gps-coords': '1, 2', illustration: 'true' };
  showFolder('/a');
  await user.type(await keywords(), 'sunset');
  // Meanwhile somebody edits the file by hand.
  stored['/a'] = { ...stored['/a'], prefix: 'Sea' };
  showFolder('/b');

  await waitFor(() => expect(stored['/a']).toMatchObject({ keywords: 'sunset' }));
  // The prefix was added after the panel had read the folder. It survives only if the save looks
  // at the stored values again, since a write replaces the whole record.
  expect(stored['/a']).toMatchObject({ location: 'Lisbon', 'gps-coords': '1, 2', prefix: 'Sea' });
  expect((await keywords()).value).toBe('');
  // Merely opening a folder must not write to it.
  expect(stored['/b']).toBeUndefined();
  showFolder('/a');
  expect((await keywords()).value).toBe('sunset');
});

test('typing on while a save is under way loses neither letters nor the blank at the end', async () => {
  const user = userEvent.setup();
  let open = () => {};
  gate = new Promise((resolve) => {
    open = resolve;
  });
  openPanel()('/typing');
  const field = await keywords();
  await user.click(field);
  // In one piece: a pause between two letters would begin the save.
  await user.paste('sunset, ');
  // The first save has reached the server and now waits at the gate, so the typing that follows
  // falls into the middle of it.
  await waitFor(() => expect(calls).toHaveLength(1));
  await user.type(field, 'beach, ');
  open();
  // The second save carries the whole text and not just the part typed since the first.
  await waitFor(() => expect(arrived).toEqual(['sunset, ', 'sunset, beach, ']));
  await waitFor(() => expect(stored['/typing']).toMatchObject({ keywords: 'sunset, beach,' }));
  await user.type(field, 'sea');
  // The server has trimmed its copy to "sunset, beach,". Had the field taken that over, the text
  // would now read "sunset, beach,sea".
  expect(field.value).toBe('sunset, beach, sea');
});

test('closing the window waits for what was typed last', async () => {
  openPanel()('/closing');
  await userEvent.type(await keywords(), 'last');
  // The field still has the focus, so no blur has started the save. The flush has to do it.
  await flushPendingSettingWrites();
  expect(stored['/closing']).toMatchObject({ keywords: 'last' });
});

test('hints that cannot be read show no fields, and nothing is written over them', async () => {
  const showFolder = openPanel();
  // Set before the folder is opened, so that the very first read fails.
  isAway = true;
  showFolder('/away');
  await screen.findByText('The drive sleeps');
  expect(screen.queryByLabelText('Keywords')).toBeNull();

  isAway = false;
  stored['/away'] = { keywords: 'kept' };
  await userEvent.click(screen.getByRole('button', { name: 'Retry' }));
  expect((await keywords()).value).toBe('kept');
  // Leaving the folder and flushing would bring out any write that was still pending. There must
  // be none.
  showFolder(null);
  await flushPendingSettingWrites();
  expect(calls).toEqual([]);
});

test('what could not be saved stays in the field, and is saved when the drive is back', async () => {
  const showFolder = openPanel();
  showFolder('/flaky');
  const field = await keywords();
  // Only now, after the values were read: the field is there, and it is the save that fails.
  isAway = true;
  await userEvent.type(field, 'sunset');
  await userEvent.tab();
  await screen.findByLabelText('Not saved yet. Trying again…');
  // Going to another folder and back builds the panel anew. The server never received the text, so
  // it must come from the save that is still pending.
  showFolder('/other');
  showFolder('/flaky');
  expect((await keywords()).value).toBe('sunset');

  isAway = false;
  await flushPendingSettingWrites();
  expect(stored['/flaky']).toMatchObject({ keywords: 'sunset' });
});

test('a text that was typed and taken back leaves no file behind', async () => {
  const user = userEvent.setup();
  openPanel()('/untouched');
  // The field is back at the empty text it started with, so there is no difference left to save.
  await user.type(await keywords(), 'a{Backspace}');
  await user.tab();
  await flushPendingSettingWrites();
  expect(calls).toEqual([]);
});

test('the category that is on screen is stored before it is applied to the files', async () => {
  const user = userEvent.setup();
  openPanel()('/apply');
  await user.type(await screen.findByLabelText('Prefix'), 'Sea');
  await user.click(screen.getByRole('button', { name: 'Apply Cat.' }));
  // The order matters: applied first, the files would get the category stored before the latest
  // changes.
  await waitFor(() => expect(calls).toEqual(['PUT  /apply', 'POST /sync-categories /apply']));
});

// The request is sent in both cases, but an empty category earns no tick.
test.each([
  ['/nature', 'Nature', 1],
  ['/none', '', 0],
])('ticks the category of %s, "%s", once it is applied', async (folder, category, ticks) => {
  stored[folder] = { category };
  const user = userEvent.setup();
  openPanel()(folder);
  await keywords();
  await user.click(screen.getByRole('button', { name: 'Apply Cat.' }));
  await waitFor(() => expect(calls).toEqual([`POST /sync-categories ${folder}`]));
  // The button is disabled while the request runs. Counting ticks before it is free again could
  // come too early.
  await waitFor(() =>
    expect(screen.getByRole('button', { name: 'Apply Cat.' })).toHaveProperty('disabled', false),
  );
  expect(document.querySelectorAll('.text-success:not(.hidden)')).toHaveLength(ticks);
});

test('takes from the parent folder what this one lacks', async () => {
  stored['/shoot'] = {
    keywords: 'sea, sand',
    location: 'Lisbon',
    'shoot-date': '2024-05-01',
    'shoot-date-auto': 'false',
  };
  // This folder has keywords and a date setting of its own but no location, so the location is all
  // it should take.
  stored['/shoot/day'] = { keywords: 'own', 'shoot-date-auto': 'true' };
  openPanel()('/shoot/day');
  await keywords();
  await userEvent.click(screen.getByRole('button', { name: 'Parent' }));
  await waitFor(() => expect(screen.getByLabelText<HTMLInputElement>('Location').value).toBe('Lisbon'));
  await flushPendingSettingWrites();
  // The own "true" for the automatic date stands, and so the parent's fixed date is not taken over
  // either.
  expect(stored['/shoot/day']).toMatchObject({
    keywords: 'own',
    location: 'Lisbon',
    'shoot-date': '',
    'shoot-date-auto': 'true',
  });
});
