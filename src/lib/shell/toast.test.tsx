import { act, render, screen } from '@testing-library/react';
import { Toaster, toast } from 'sonner';
import { afterEach, expect, it, vi } from 'vitest';
import { notify } from './toast';

afterEach(() => {
  toast.dismiss();
  vi.unstubAllGlobals();
});

function countBeeps() {
  const beeps = vi.fn();
  class FakeAudioContext {
    currentTime = 0;
    destination = {};
    createOscillator = () => ({ frequency: {}, connect() {}, start: beeps, stop() {} });
    createGain = () => ({
      gain: { setValueAtTime() {}, exponentialRampToValueAtTime() {} },
      connect() {},
    });
    close = async () => {};
  }
  vi.stubGlobal('AudioContext', FakeAudioContext);
  return beeps;
}

it('shows a repeated message once, and beeps with every error', async () => {
  const beeps = countBeeps();
  render(<Toaster />);
  await act(async () => {
    notify.error('Drive is gone');
    notify.error('Drive is gone');
    notify.warning('Drive is gone');
    await new Promise((resolve) => setTimeout(resolve, 50));
  });
  expect(screen.getAllByText('Drive is gone')).toHaveLength(2);
  expect(beeps).toHaveBeenCalledTimes(2);
});

it('names toasts after their kind and text, unless the caller names them', () => {
  const shown = vi.spyOn(toast, 'info');
  notify.info('abc');
  notify.info('');
  notify.info('a text long enough to pass 32 bits');
  notify.info('abc', { id: 'mine' });
  const ids = shown.mock.calls.map(([, options]) => options?.id);
  expect(ids.slice(0, 2)).toEqual(['notify-info-96354', 'notify-info-0']);
  expect(ids[2]).toMatch(/^notify-info--?\d{1,10}$/);
  expect(ids[3]).toBe('mine');
});
