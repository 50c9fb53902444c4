import { readFileSync } from 'node:fs';
import { join } from 'node:path';

let version: string | undefined;

/** The desktop shell names the version; a server that runs alone reads it where it was started. */
export function cvoVersion(): string {
  version ??= process.env.CVO_APP_VERSION?.trim() || readRootPackageVersion()?.trim() || 'unknown';
  return version;
}

function readRootPackageVersion(): string | null {
  try {
    const { version } = JSON.parse(readFileSync(join(process.cwd(), 'package.json'), 'utf8'));
    return typeof version === 'string' ? version : null;
  } catch {
    return null;
  }
}
