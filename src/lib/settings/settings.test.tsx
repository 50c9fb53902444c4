/*
 * Runs the settings hooks and the mask helpers against a small in-memory server that records
 * writes and can refuse or delay them. Storage, server state and request handler are set up anew
 * before each test, and every rendered hook gets its own query client. The map of unanswered
 * writes in the settings module outlives a test, however, so a test that holds a write back has to
 * let it finish.
 */
import { QueryClientProvider } from '@tanstack/react-query';
import { act, renderHook, screen, waitFor } from '@testing-library/react';
import type { ReactNode } from 'react';
import { Toaster } from 'sonner';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { serve } from '../../../tests/page/serve';
import { createQueryClient } from '../client/query-client';
import { initI18n } from '../text/i18n';
import {
  isOnlyMask,
  readCachedSettings,
  SETTINGS_CACHE_KEY,
  stripSecretMask,
  useAgencyEnabled,
  useSettings,
} from './settings';

// The refusal below carries the message 'no', so finding this text proves that the code was
// translated.
initI18n().addResources('en', 'errors', { 'test.refused': 'This one stays as it is' });

/** A server small enough to see through: it stores what it is sent, unless it is told to refuse. */
const server = {
  settings: {} as Record<string, string>,
  refuses: '',
  writes: [] as string[],
  /** The next write takes until this is settled. */
  hold: undefined as Promise<void> | undefined,

  async answer(path: string, body: Record<string, unknown>): Promise<Response> {
    if (path === '/api/settings') return Response.json({ ...this.settings });
    if (path === '/api/settings/agency-enabled') {
      // A switch that was never stored counts as on.
      const on = (key: string) => (this.settings[`${key}_enabled`] ?? 'true') === 'true';
      return Response.json({ adobe: on('adobe'), shutter: on('shutter'), getty: on('getty') });
    }
    // Any other path is taken for a write, with the setting's key as its last part.
    const key = decodeURIComponent(path.replace('/api/settings/', ''));
    const value = body.value as string;
    this.writes.push(`${key}=${value}`);
    // The first write to arrive takes the hold and clears it before waiting, so later writes pass
    // it by. Until then its value is recorded in writes but not yet in settings.
    const { hold } = this;
    this.hold = undefined;
    await hold;
    if (key === this.refuses) {
      return Response.json({ error: { code: 'test.refused', message: 'no' } }, { status: 400 });
    }
    // A password is kept as its mask, so the next read shows bullets as for a stored credential.
    this.settings[key] = key.endsWith('_pass') ? '••••••' : value;
    return Response.json({ success: true });
  },
};

beforeEach(() => {
  localStorage.clear();
  // New objects each time, or settings and writes would leak into the next test.
  Object.assign(server, { settings: { language: 'en' }, refuses: '', writes: [], hold: undefined });
  serve({ '*': (body, url) => server.answer(url.pathname, body) });
});

afterEach(() => {
  vi.unstubAllGlobals();
});

function renderInPage<Result>(hook: () => Result) {
  const client = createQueryClient();
  // The toaster is part of the page so that error notices can be found as text.
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QueryClientProvider client={client}>
      {children}
      <Toaster />
    </QueryClientProvider>
  );
  return renderHook(hook, { wrapper }).result;
}

/** Does the work and lets the page render what came of it. */
function settle(work: () => unknown) {
  return act(async () => {
    await work();
    // Waiting inside act covers rereads and renders that the work itself does not await.
    await new Promise((resolve) => setTimeout(resolve, 20));
  });
}

it('shows the cached settings at once and asks the server all the same', async () => {
  localStorage.setItem(SETTINGS_CACHE_KEY, JSON.stringify({ language: 'zh-TW' }));
  const page = renderInPage(useSettings);
  // Cached data counts as loaded, yet as outdated from the start, so mounting still sends a
  // request.
  expect(page.current).toMatchObject({ settings: { language: 'zh-TW' }, isLoading: false });
  await waitFor(() => expect(page.current.settings.language).toBe('en'));
  expect(readCachedSettings()).toEqual({ language: 'en' });
});

// The first is not JSON at all; the other two parse, but not to an object.
it.each(['{broken', 'null', '5'])('takes the cache %s for none', (cache) => {
  localStorage.setItem(SETTINGS_CACHE_KEY, cache);
  expect(readCachedSettings()).toBeUndefined();
});

it('never writes a typed password to the cache', async () => {
  const cached = vi.spyOn(Storage.prototype, 'setItem');
  const page = renderInPage(useSettings);
  await waitFor(() => expect(page.current.settings.language).toBe('en'));
  await settle(() => page.current.updateSetting('getty_pass', 'hunter2'));
  // The server gets the password as typed, while storage receives the map it answers with, taken
  // before unanswered values are laid over it.
  expect(server.writes).toEqual(['getty_pass=hunter2']);
  expect(page.current.settings.getty_pass).toBe('••••••');
  expect(JSON.stringify(cached.mock.calls)).not.toContain('hunter2');
  cached.mockRestore();
});

// Two checks are at work: the first value contains the whole mask, the second is a mask with one
// bullet deleted.
it.each(['••••••x', '•••••'])('does not send "%s": it is the mask, not a password', async (value) => {
  const page = renderInPage(useSettings);
  await settle(() => page.current.updateSetting('getty_pass', value));
  expect(server.writes).toEqual([]);
  expect(page.current.settings).not.toHaveProperty('getty_pass');
});

it("says why a value was refused and shows the server's again", async () => {
  server.refuses = 'language';
  const page = renderInPage(useSettings);
  await waitFor(() => expect(page.current.isLoading).toBe(false));
  await settle(() => page.current.updateSetting('language', 'zh-CN'));
  expect(await screen.findByText('This one stays as it is')).toBeTruthy();
  // The new value was shown at once; the reread after the refusal brings 'en' back.
  expect(page.current.settings.language).toBe('en');
});

it('keeps every one of several quick changes, and the last value of each', async () => {
  const page = renderInPage(useSettings);
  await waitFor(() => expect(page.current.settings.language).toBe('en'));
  let release = () => {};
  server.hold = new Promise((resolve) => {
    release = resolve;
  });
  const { updateSetting } = page.current;
  let slow: Promise<unknown> | undefined;
  await settle(async () => {
    // '1' takes the hold and '2' queues behind it, being the same key. Awaiting them here would
    // never end, so the promise is kept for later.
    slow = Promise.all([updateSetting('previewSize', '1'), updateSetting('previewSize', '2')]);
    // Another key does not queue, so this write is answered and triggers a reread while both sizes
    // are pending.
    await updateSetting('theme', 'light');
  });
  // The settings were read again meanwhile, from a server that does not know the new size yet.
  expect(server.settings).toEqual({ language: 'en', theme: 'light' });
  // The reread lays the newest pending value, '2', over the server's map.
  expect(page.current.settings).toEqual({ language: 'en', theme: 'light', previewSize: '2' });

  release();
  await settle(() => slow);
  // '1' is stored first and '2' after it, so the later value stays.
  expect(server.settings.previewSize).toBe('2');
  expect(page.current.settings.previewSize).toBe('2');
});

it('learns at the start that an agency is switched off, and switches it on', async () => {
  server.settings.shutter_enabled = 'false';
  const page = renderInPage(useAgencyEnabled);
  // Until the server answers, every agency is assumed to be on.
  expect(page.current).toMatchObject({ shutter: true, isLoading: false });
  await waitFor(() => expect(page.current.enabledList).toEqual(['adobe', 'getty']));
  await settle(() => page.current.setEnabled('shutter', true));
  expect(server.writes).toEqual(['shutter_enabled=true']);
  expect(page.current.isEnabled('shutter')).toBe(true);
});

it('does not show an agency as switched off when the server never heard of it', async () => {
  const page = renderInPage(useAgencyEnabled);
  // The first read has to finish before the connection is cut.
  await settle(async () => {});
  vi.stubGlobal('fetch', () => Promise.reject(new Error('No line')));
  act(() => void page.current.setEnabled('getty', false));
  await screen.findByText('No line');
  // The reread fails as well, so this value comes from setEnabled undoing its own change.
  await waitFor(() => expect(page.current.getty).toBe(true));
});

// Bullets go wherever they stand, so typing in the middle of the mask still yields 'new'. An empty
// field is not an untouched mask: clearing it is a change.
it.each([
  ['••••••new', false, 'new'],
  ['•••••new', false, 'new'],
  ['ne••••••w', false, 'new'],
  ['•••••', true, ''],
  ['', false, ''],
])('an edited mask "%s": untouched %s, typed "%s"', (text, untouched, typed) => {
  expect(isOnlyMask(text)).toBe(untouched);
  expect(stripSecretMask(text)).toBe(typed);
});
