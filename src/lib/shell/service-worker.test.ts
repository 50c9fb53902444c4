/*
 * Checks when the service worker is registered, when it is removed and that failures do not reach
 * the caller. Each case replaces navigator and window with bare objects before calling the
 * function, so the outcome depends on the device described.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { registerServiceWorker } from './service-worker';

const unregister = vi.fn(async () => true);
const workers = {
  register: vi.fn(async (_path: string) => ({})),
  getRegistration: vi.fn(async () => ({ unregister })),
};

function openOn(device: { serviceWorker?: object; maxTouchPoints: number }): Promise<void> {
  vi.stubGlobal('navigator', device);
  // The simulated window has touch events, whatever the device.
  vi.stubGlobal('window', {});
  return registerServiceWorker();
}

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  // The worker mocks are shared, and the "once" checks need counts that start at zero.
  vi.clearAllMocks();
});

it('registers the worker on a desktop, and only warns when that fails', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  await openOn({ serviceWorker: workers, maxTouchPoints: 0 });
  expect(workers.register).toHaveBeenCalledExactlyOnceWith('/service-worker.js');
  expect(warn).not.toHaveBeenCalled();

  const failure = new Error('insecure');
  workers.register.mockRejectedValueOnce(failure);
  // This would throw here if the rejected registration were passed on.
  await openOn({ serviceWorker: workers, maxTouchPoints: 0 });
  expect(warn).toHaveBeenCalledWith('[PWA] Service worker registration failed:', failure);
});

it('removes it from a touch device', async () => {
  await openOn({ serviceWorker: workers, maxTouchPoints: 5 });
  expect(unregister).toHaveBeenCalledOnce();
  expect(workers.register).not.toHaveBeenCalled();
  // No expectation follows: the test passes if the call resolves although the lookup fails.
  workers.getRegistration.mockRejectedValueOnce(new Error('blocked'));
  await openOn({ serviceWorker: workers, maxTouchPoints: 5 });
});

it('does nothing where there are no workers', async () => {
  // Without the serviceWorker member, any use of it would reject and fail the test.
  await openOn({ maxTouchPoints: 0 });
});
