import { createStore, useField } from '../view/store';

/** The way from a release picker to the tab of the releases. A layout without that tab registers none. */
const link = createStore<{ opener: (() => void) | null }>({ opener: null });

export function setReleaseManagerOpener(opener: (() => void) | null): void {
  link.set({ opener });
}

export function useReleaseManagerLink(): { available: boolean; show?: () => void } {
  return useField(link, 'opener') ? { available: true, show } : { available: false };
}

const show = () => link.get().opener?.();
