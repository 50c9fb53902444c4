import { act, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import type { DebugLogPreview } from '../../../../common/desktop-bridge';
import { initI18n } from '../../../lib/text/i18n';
import { AboutHost } from './AboutHost';
import { DebugLogDialog } from './DebugLogDialog';
import { highlightMaskedTokens } from './debug-log';

const { t } = initI18n();

afterEach(() => vi.unstubAllGlobals());

test.each([
  ['sent to <email#a1b2> from <IP>', ['<email#a1b2>', '<IP>']],
  ['read ~/a and "~\\b" in ~', ['~', '~', '~']],
  ['about a~b or ~5 files <other>', []],
])('marks what was masked in: %s', (text, masked) => {
  const pieces = highlightMaskedTokens(text);
  expect(pieces.filter((piece) => piece.masked).map((piece) => piece.text)).toEqual(masked);
  expect(pieces.map((piece) => piece.text).join('')).toBe(text);
});

test('a remote browser has About without the debug log, and nothing to quit', async () => {
  render(<AboutHost />);
  act(() => void window.dispatchEvent(new Event('cvo:open-about')));
  act(() => void window.dispatchEvent(new Event('cvo:open-about')));
  act(() => void window.dispatchEvent(new Event('cvo:quit-app')));
  expect(await screen.findAllByRole('dialog')).toHaveLength(1);
  expect(screen.queryByText(t('about.debugLogButton'))).toBeNull();
});

/** A shell whose previews are answered by hand, by number of days. */
function stubShell(save: () => Promise<unknown>) {
  const answers = new Map<number, (preview: Partial<DebugLogPreview>) => void>();
  const debugLogPreview = (days: number) => new Promise((resolve) => answers.set(days, resolve));
  vi.stubGlobal('desktopAPI', { platform: 'linux', debugLogPreview, debugLogSave: save });
  return async (days: number, ...messages: string[]) => {
    const entries = messages.map((message) => ({ time: '', level: 'INFO', area: '', message, context: '' }));
    const preview = { from: '', to: '', entries, truncated: false, approxZipBytes: 1_572_864 };
    await act(async () => answers.get(days)?.(preview));
  };
}

const saveButton = () => screen.getByRole<HTMLButtonElement>('button', { name: t('debugLog.save') });

test('shows the entries of the chosen days only, and saves only when there are some', async () => {
  const answer = stubShell(vi.fn());
  render(<DebugLogDialog open onClose={vi.fn()} />);
  expect(saveButton().disabled).toBe(true);

  await userEvent.click(screen.getAllByRole('radio')[3]!);
  await answer(14, 'of two weeks');
  await answer(7, 'of one week');
  expect(screen.queryByText('of one week')).toBeNull();
  expect(screen.getByText('of two weeks')).toBeTruthy();
  expect(saveButton().disabled).toBe(false);

  await userEvent.click(screen.getAllByRole('radio')[0]!);
  await answer(1);
  expect(screen.getByText(t('debugLog.noLogs'))).toBeTruthy();
  expect(saveButton().disabled).toBe(true);
});

test('a failed save can be tried again, a cancelled one says nothing', async () => {
  const outcomes: unknown[] = [{ error: 'disk full' }, { canceled: true }, { path: 'C:\\Logs\\log.zip' }];
  const answer = stubShell(async () => outcomes.shift());
  render(<DebugLogDialog open onClose={vi.fn()} />);
  await answer(7, 'entry');

  await userEvent.click(saveButton());
  expect(screen.getByRole('alert').textContent).toBe(t('debugLog.saveError'));
  await userEvent.click(saveButton());
  expect(screen.queryByRole('alert')).toBeNull();
  await userEvent.click(saveButton());
  expect(screen.getByText('C:\\Logs\\log.zip')).toBeTruthy();
});
