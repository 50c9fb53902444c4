type Refresh = (names: readonly string[]) => unknown;

const refreshes = new Set<Refresh>();

/** For views that hold details of files by themselves. Returns the way out. */
export function registerRunRefresh(refresh: Refresh): () => void {
  refreshes.add(refresh);
  return () => void refreshes.delete(refresh);
}

/** Has the files of these names read again after an upload. Never rejects. */
export async function runRefresh(names: readonly string[]): Promise<void> {
  await Promise.allSettled([...refreshes].map(async (refresh) => refresh(names)));
}
