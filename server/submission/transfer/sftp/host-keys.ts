import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '../../../../common/json';
import { getAppDataDir } from '../../../lib/app-data-dir';
import { draftIn } from '../../../lib/drafts';
import type { Address } from '../endpoint';
import { errorCode } from '../transfer-error-kinds';

/*
 * The key that each SSH server showed first. Read and written without a wait, so that the workers of one upload
 * cannot each remember another.
 */

const keysFile = () => join(getAppDataDir(), 'ssh-host-keys.json');
const serverName = ({ host, port }: Address) => `${host.toLowerCase()}:${port}`;

/** Remembers the first key of a server, and from then on accepts only that. */
export function acceptHostKey(server: Address, key: Buffer): boolean {
  const fingerprint = `SHA256:${createHash('sha256').update(key).digest('base64')}`;
  const keys = readKeys();
  const known = keys[serverName(server)];
  if (known === undefined) writeKeys({ ...keys, [serverName(server)]: fingerprint });
  return known === undefined || known === fingerprint;
}

/** For when the user saves the server's login again: his way to say that a new key is expected. */
export function forgetHostKey(server: Address): void {
  const { [serverName(server)]: known, ...others } = readKeys();
  if (known !== undefined) writeKeys(others);
}

function readKeys(): Record<string, unknown> {
  try {
    const keys: unknown = JSON.parse(readFileSync(keysFile(), 'utf8'));
    return isRecord(keys) ? keys : {};
  } catch (error) {
    if (error instanceof SyntaxError || errorCode(error) === 'ENOENT') return {};
    throw error;
  }
}

function writeKeys(keys: Record<string, unknown>): void {
  mkdirSync(getAppDataDir(), { recursive: true });
  const draft = draftIn(getAppDataDir());
  writeFileSync(draft, JSON.stringify(keys, null, 2));
  renameSync(draft, keysFile());
}
