import { chmodSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { getAppDataDir } from '../../server/lib/app-data-dir';
import { systemSecretStorage } from '../../server/services/storage/secret-storage';

/** The account's token for the dynamic-DNS service. */
export const DDNS_ACCOUNT_TOKEN = 'ddnsAccountToken';

/** A named secret from the system's secret storage, or else from the file. Never fails. */
export async function getSecret(
  name: string,
  storage = systemSecretStorage(),
): Promise<{ value: string | null }> {
  const value = await storage?.get(name).catch(() => null);
  return value ? { value } : readSecretsFile(name);
}

/**
 * For computers without a secret storage: `secrets.json` in the data folder, a file that only its owner can read. It
 * is not encrypted: any key for it would lie beside it.
 */
function readSecretsFile(name: string): { value: string | null } {
  try {
    const file = join(getAppDataDir(), 'secrets.json');
    // Whoever put the file there may have left it open to others.
    if (process.platform !== 'win32' && (statSync(file).mode & 0o077) !== 0) chmodSync(file, 0o600);
    const value = (JSON.parse(readFileSync(file, 'utf8')) as Record<string, unknown> | null)?.[name];
    return { value: typeof value === 'string' && value !== '' ? value : null };
  } catch {
    return { value: null };
  }
}
