import { tmpdir } from 'node:os';
import { getAppDataDir } from '../../lib/app-data-dir';
import { isAtOrBelow } from '../../lib/path-key';

/** The operating system's place for secrets. Both calls fail when it is locked or cannot be reached. */
export interface SecretStorage {
  get(name: string): Promise<string | null>;
  set(name: string, value: string): Promise<void>;
}

const SERVICE = 'Corvalo';

/**
 * Nothing when it is switched off, and for a data folder among the temporary files: that is a test or a trial, which
 * must leave the user's real secrets alone.
 */
export function systemSecretStorage(): SecretStorage | undefined {
  if (process.env.CVO_SECRET_STORAGE === 'off' || isAtOrBelow(getAppDataDir(), tmpdir())) return undefined;
  return {
    get: async (name) => (await (await entryOf(name)).getPassword()) ?? null,
    set: async (name, value) => (await entryOf(name)).setPassword(value),
  };
}

async function entryOf(name: string) {
  const { AsyncEntry } = await import('@napi-rs/keyring');
  // Left to itself it would fall back on the kernel's keyring, which forgets everything when the computer restarts.
  return new AsyncEntry(SERVICE, name, { linux: { store: 'secret-service' } });
}
