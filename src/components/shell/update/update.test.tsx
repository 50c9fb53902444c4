import { act, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { APP_VERSION } from '../../../lib/shell/build-info';
import { isNewerVersion, parseUpdateManifest, platformDownloadUrl } from '../../../lib/shell/update-feed';
import { initI18n } from '../../../lib/text/i18n';

initI18n();

const manifest = {
  schemaVersion: 1,
  version: '999.0.0',
  highlights: ['Faster'],
  fullChangelog: 'https://x/',
};
let published: unknown;

beforeEach(() => {
  published = manifest;
  localStorage.clear();
  vi.resetModules();
  vi.stubGlobal('desktopAPI', {
    isDesktopApp: true,
    platform: 'linux',
    fetchUpdateJson: async () => published,
  });
});

afterEach(() => vi.unstubAllGlobals());

/** A fresh page load: the check at start runs once for each. */
async function loadPage(): Promise<void> {
  const { UpdateNotifier } = await import('./UpdateNotifier');
  render(<UpdateNotifier />);
  await act(async () => {});
}

async function askForUpdate(): Promise<string | null | undefined> {
  await act(async () => void window.dispatchEvent(new Event('cvo:check-for-update')));
  return screen.queryByRole('dialog')?.textContent;
}

test.each([
  ['1.0.40', '1.0.36', true],
  ['1.0.4', '1.0.36', false],
  ['2.0.0', '1.9.9', true],
  ['1.0.36', '1.0.36', false],
])('%s newer than %s: %s', (a, b, newer) => {
  expect(isNewerVersion(a, b)).toBe(newer);
});

test.each([
  ['a version with a suffix', { version: '1.0.40-beta' }],
  ['a version with a prefix', { version: 'v1.0.40' }],
  ['a number among the highlights', { highlights: ['a', 1] }],
  ['another schema', { schemaVersion: 2 }],
])('refuses a feed with %s', (_case, fault) => {
  expect(parseUpdateManifest(manifest)).toEqual(manifest);
  expect(parseUpdateManifest({ ...manifest, ...fault })).toBeNull();
});

test.each([
  ['win32', 'arm64', 'https://dl/latest/CVO-Setup.exe'],
  ['darwin', 'arm64', 'https://dl/latest/CVO-arm64.dmg'],
  ['linux', 'x64', 'https://x/'],
])('the download for %s on %s', (platform, arch, url) => {
  expect(platformDownloadUrl(platform, arch, 'https://x/', 'https://dl')).toBe(url);
});

test('offers a new version at start until it is skipped, and still when asked', async () => {
  await loadPage();
  expect(screen.getByRole('dialog').textContent).toContain('Faster');
  await userEvent.click(screen.getAllByRole('button')[0]!);
  expect(screen.queryByRole('dialog')).toBeNull();

  vi.resetModules();
  document.body.replaceChildren();
  await loadPage();
  expect(screen.queryByRole('dialog')).toBeNull();
  expect(await askForUpdate()).toContain('Faster');
});

test('is silent at start, but always answers who asks', async () => {
  published = { ...manifest, version: APP_VERSION };
  await loadPage();
  expect(screen.queryByRole('dialog')).toBeNull();
  expect(await askForUpdate()).toContain(initI18n().t('update.upToDate', { version: APP_VERSION }));

  published = null;
  expect(await askForUpdate()).toContain(initI18n().t('update.checkFailed'));
  vi.stubGlobal('desktopAPI', undefined);
  expect(await askForUpdate()).toContain(initI18n().t('update.browserModeNotice'));
});

test('asks nothing at start when the check is switched off', async () => {
  localStorage.setItem('cvo:auto_check_updates', 'false');
  await loadPage();
  expect(screen.queryByRole('dialog')).toBeNull();
});
