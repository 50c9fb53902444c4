/** Makes the page installable on desktop browsers. */
export async function registerServiceWorker(): Promise<void> {
  const workers: ServiceWorkerContainer | undefined = navigator.serviceWorker;
  if (!workers) return;
  if (isTouchDevice()) {
    // With a worker, mobile browsers load the page anew after every visit to the system's file picker.
    const registration = await workers.getRegistration().catch(() => undefined);
    await registration?.unregister().catch(() => {});
    return;
  }
  await workers.register('/service-worker.js').catch((error: unknown) => {
    console.warn('[PWA] Service worker registration failed:', error);
  });
}

export function isTouchDevice(): boolean {
  return 'ontouchstart' in window || navigator.maxTouchPoints > 0;
}
