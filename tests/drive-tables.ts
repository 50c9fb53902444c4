import { readFile } from 'node:fs/promises';
import { onTestFinished, vi } from 'vitest';

const real = await vi.importActual<typeof import('node:fs/promises')>('node:fs/promises');

/**
 * Until the test ends, Linux expects these drives, and has mounted those. The file of the test has to let
 * `node:fs/promises` be spied on.
 */
export function setDriveTables(expected: string, mounted = ''): void {
  const tables = new Map<unknown, string>([
    ['/etc/fstab', expected],
    ['/proc/self/mounts', mounted],
  ]);
  vi.mocked(readFile).mockImplementation(async (path, options) => {
    return tables.get(path) ?? real.readFile(path, options);
  });
  onTestFinished(() => void vi.mocked(readFile).mockReset());
}
