import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { SecretStorage } from './secret-storage';

/* Seals credentials with one random key that lies in the system's secret storage, and so in no backup of ours. */

const KEY_NAME = 'settingsKey';
const KEY_BYTES = 32;
const CIPHER = 'aes-256-gcm';
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const PREFIX = 'sealed:v1:';

let key: Buffer | undefined;

/** Fails when the storage does, and when it holds no key. */
export async function readSealKey(storage: SecretStorage): Promise<void> {
  keep(await storage.get(KEY_NAME));
}

/** Reads the key, or makes it at the first start. Fails when the storage does; nothing is sealed then. */
export async function loadSealKey(storage: SecretStorage): Promise<void> {
  let stored = await storage.get(KEY_NAME);
  if (stored === null) {
    await storage.set(KEY_NAME, randomBytes(KEY_BYTES).toString('base64'));
    // Only a key that comes back may be used.
    stored = await storage.get(KEY_NAME);
  }
  keep(stored);
}

function keep(stored: string | null): void {
  const read = Buffer.from(stored ?? '', 'base64');
  if (read.length !== KEY_BYTES) throw new Error('The secret storage gave no usable key');
  key = read;
}

export function hasSealKey(): boolean {
  return key !== undefined;
}

export function forgetSealKey(): void {
  key = undefined;
}

export function isSealed(stored: string): boolean {
  return stored.startsWith(PREFIX);
}

/** The text itself while there is no key. The name is sealed in, so that a value opens in its own row only. */
export function seal(name: string, text: string): string {
  if (!key || text === '') return text;
  const nonce = randomBytes(NONCE_BYTES);
  const cipher = createCipheriv(CIPHER, key, nonce).setAAD(Buffer.from(name));
  const content = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
  return PREFIX + Buffer.concat([nonce, cipher.getAuthTag(), content]).toString('base64');
}

/** Null when it cannot be opened: the key is missing or another one. */
export function unseal(name: string, stored: string): string | null {
  if (!isSealed(stored)) return stored;
  if (!key) return null;
  const bytes = Buffer.from(stored.slice(PREFIX.length), 'base64');
  try {
    const decipher = createDecipheriv(CIPHER, key, bytes.subarray(0, NONCE_BYTES), {
      authTagLength: TAG_BYTES,
    });
    decipher.setAAD(Buffer.from(name)).setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
    return Buffer.concat([
      decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES)),
      decipher.final(),
    ]).toString();
  } catch {
    return null;
  }
}
