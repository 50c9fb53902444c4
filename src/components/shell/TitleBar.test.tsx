import { act, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { initI18n } from '../../lib/text/i18n';
import { DeveloperModeProvider, useDeveloperMode } from './developer-mode';
import { Toolbar } from './TitleBar';

initI18n();

afterEach(() => {
  vi.useRealTimers();
  Reflect.deleteProperty(window, 'desktopAPI');
});

/** A shell whose window the test moves; `report` is what it tells the page unasked. */
function fakeShell(platform: string, fullScreen = false) {
  const report: { maximized?: (on: boolean) => void; fullScreen?: (on: boolean) => void } = {};
  const windowControls = {
    minimize: vi.fn(),
    maximizeToggle: vi.fn(),
    close: vi.fn(),
    isMaximized: async () => true,
    isFullScreen: async () => fullScreen,
    onMaximizeChange: (callback: (on: boolean) => void) => {
      report.maximized = callback;
      return () => {};
    },
    onFullScreenChange: (callback: (on: boolean) => void) => {
      report.fullScreen = callback;
      return () => {};
    },
  };
  const desktopAPI = { platform, windowControls, quit: vi.fn(), fetchUpdateJson: vi.fn() };
  Object.assign(window, { desktopAPI });
  return { windowControls, report };
}

const renderBar = async () => {
  await act(async () => {
    render(<Toolbar onSearchNavigate={() => {}} />);
  });
  return screen.getByRole('banner');
};

it('draws the window buttons and follows the window', async () => {
  const { windowControls, report } = fakeShell('win32');
  await renderBar();
  fireEvent.click(screen.getByLabelText('Restore'));
  act(() => report.maximized?.(false));
  expect(screen.getByLabelText('Maximize')).toBeTruthy();
  fireEvent.click(screen.getByLabelText('Close'));
  expect(windowControls.maximizeToggle).toHaveBeenCalledTimes(1);
  expect(windowControls.close).toHaveBeenCalledTimes(1);
});

it('leaves room for the window buttons of macOS, except in full screen', async () => {
  const { report } = fakeShell('darwin');
  const bar = await renderBar();
  expect(bar.className).toContain('pl-20');
  expect(screen.queryByLabelText('Close')).toBeNull();
  expect(screen.queryByRole('button', { name: /CVO/ })).toBeNull();
  act(() => report.fullScreen?.(true));
  expect(bar.className).toContain('pl-2');
  expect(bar.className).not.toContain('pl-20');
});

it('sends the choices of the brand menu to whoever listens', async () => {
  const user = userEvent.setup();
  const heard: string[] = [];
  const events = ['cvo:open-settings', 'cvo:check-for-update', 'cvo:open-about', 'cvo:quit-app'];
  const listen = ({ type }: Event) => void heard.push(type);
  for (const event of events) window.addEventListener(event, listen);
  fakeShell('linux');
  await renderBar();
  for (const index of events.keys()) {
    await user.click(screen.getByRole('button', { name: /CVO/ }));
    await user.click(screen.getAllByRole('menuitem')[index]!);
  }
  expect(heard).toEqual(events);
  for (const event of events) window.removeEventListener(event, listen);
});

it('offers no search for updates where nobody publishes any', async () => {
  Object.assign(window, { desktopAPI: { platform: 'linux', isDesktopApp: true } });
  const user = userEvent.setup();
  await renderBar();
  await user.click(screen.getByRole('button', { name: /CVO/ }));
  expect(screen.getAllByRole('menuitem').map(({ textContent }) => textContent)).toEqual([
    'Settings',
    'About',
  ]);
});

function Probe() {
  const { enabled, registerClick } = useDeveloperMode();
  return (
    <button type="button" onClick={registerClick}>
      {String(enabled)}
    </button>
  );
}

it.each([
  ['five quick ones', [0, 100, 200, 300, 400], true],
  ['a pause of exactly 1500 ms', [0, 1500, 3000, 4500, 6000], true],
  ['a pause of 1501 ms', [0, 100, 1601, 1700, 1800], false],
  ['a plain click between', [0, 100, 200, 300, -350, 400], false],
  ['ten', [0, 1, 2, 3, 4, 5, 6, 7, 8, 9], false],
])('developer mode after Ctrl-clicks: %s', (_name, times, on) => {
  vi.useFakeTimers();
  const start = Date.now();
  render(<Probe />, { wrapper: DeveloperModeProvider });
  for (const time of times) {
    vi.setSystemTime(start + Math.abs(time));
    fireEvent.click(screen.getByRole('button'), { ctrlKey: time >= 0 });
  }
  expect(screen.getByRole('button').textContent).toBe(String(on));
});
