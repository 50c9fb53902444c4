import { X509Certificate } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { getLogger } from '../../lib/logger/registry';
import { untilReleased } from '../../lib/rename-with-release';
import { ownNetworkAddresses } from './own-addresses';

const DAY_MS = 24 * 60 * 60 * 1000;
/** Apple's devices refuse a certificate that lasts longer than 825 days. */
const VALID_DAYS = 820;
const RENEWED_DAYS_BEFORE = 30;
const OWN_NAME = 'CVO Dev';

/**
 * Makes sure that the folder holds a certificate for HTTPS with its key. It is made once and then kept, because
 * every device that opens the page has to accept it; deleting one of the files makes a new pair. One that the user has
 * put there is never replaced.
 */
export async function ensureCerts(certDir: string): Promise<{ keyPath: string; certPath: string }> {
  const keyPath = join(certDir, 'key.pem');
  const certPath = join(certDir, 'cert.pem');
  const isThere = () => existsSync(keyPath) && existsSync(certPath);
  if (isThere() && !(await isWornOut(certPath))) return { keyPath, certPath };

  const lanAddresses = ownNetworkAddresses();
  const { key, cert } = await createCertificate(lanAddresses, new Date());
  try {
    await mkdir(certDir, { recursive: true });
    await writePair([
      { path: keyPath, text: key },
      { path: certPath, text: cert },
    ]);
  } catch (error) {
    // A worn-out pair still serves while the disk is full, say.
    if (isThere()) return { keyPath, certPath };
    throw error;
  }
  getLogger('startup').info(
    `[HTTPS] Generated self-signed cert in ${certDir} (LAN IPs: ${lanAddresses.join(', ') || 'none'})`,
  );
  return { keyPath, certPath };
}

/** One of ours that is about to end, or that an earlier version has made for too long a time. */
async function isWornOut(certPath: string): Promise<boolean> {
  try {
    const { subject, issuer, validFrom, validTo } = new X509Certificate(await readFile(certPath));
    if (subject !== `CN=${OWN_NAME}` || issuer !== subject) return false;
    const [begin, end] = [Date.parse(validFrom), Date.parse(validTo)];
    return end - begin > VALID_DAYS * DAY_MS || end - Date.now() < RENEWED_DAYS_BEFORE * DAY_MS;
  } catch {
    return false;
  }
}

/** A certificate for this computer under its loopback and network addresses, both as PEM text. */
export async function createCertificate(
  lanAddresses: string[],
  now: Date,
): Promise<{ key: string; cert: string }> {
  // Needed for the first start only, and slow to load.
  const { generate } = await import('selfsigned');
  const pair = await generate([{ name: 'commonName', value: OWN_NAME }], {
    keySize: 2048,
    algorithm: 'sha256',
    notBeforeDate: now,
    notAfterDate: new Date(now.getTime() + VALID_DAYS * DAY_MS),
    extensions: [
      // Apple's devices refuse a server certificate without this.
      { name: 'extKeyUsage', serverAuth: true },
      {
        name: 'subjectAltName',
        altNames: [
          { type: 2, value: 'localhost' },
          ...['127.0.0.1', ...lanAddresses].map((ip) => ({ type: 7 as const, ip })),
        ],
      },
    ],
  });
  return { key: pair.private, cert: pair.cert };
}

/**
 * Both files or none. Half a file (the disk is full) or a key beside the certificate of another would count as
 * a finished pair at the next start, and no start would succeed any more.
 */
async function writePair(files: { path: string; text: string }[]): Promise<void> {
  const temporary = (path: string) => `${path}.new`;
  try {
    for (const { path, text } of files) {
      await writeFile(temporary(path), text, { mode: 0o600, flush: true });
    }
    for (const { path } of files) await untilReleased(() => rm(path, { force: true }));
    for (const { path } of files) await untilReleased(() => rename(temporary(path), path));
  } catch (error) {
    for (const { path } of files) await rm(temporary(path), { force: true }).catch(() => {});
    throw error;
  }
}
