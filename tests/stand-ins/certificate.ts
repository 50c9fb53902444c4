/*
 * Makes one self-signed certificate for the agencies' hosts and hands it out as PEM text, as a
 * file and as a hash of its public key. The first request starts the work, and later ones share
 * its promise. The file stays in a folder of its own until the process exits.
 */
import { createHash, X509Certificate } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { generate } from 'selfsigned';
import { AGENCIES } from '../../common/agencies/agencies';

export interface StandInCertificate {
  key: string;
  cert: string;
  /** For `NODE_EXTRA_CA_CERTS`. */
  file: string;
  /** For Chrome's `--ignore-certificate-errors-spki-list`. */
  spki: string;
}

/** Hosts that belong to no agency are named `something.stand-in.test`. */
const DOMAINS = [
  'stand-in.test',
  'istockphoto.com',
  'services.adobe.com',
  ...Object.values(AGENCIES).flatMap((agency) => [
    new URL(agency.website).hostname,
    ...('transferHost' in agency ? [agency.transferHost] : []),
    ...agency.cookieDomains,
  ]),
];

let made: Promise<StandInCertificate> | undefined;

/** The one certificate that all stand-ins of this process show. It names every host they stand in for. */
export function standInCertificate(): Promise<StandInCertificate> {
  // The promise is kept rather than its result, so callers that overlap get the same certificate.
  made ??= makeCertificate();
  return made;
}

async function makeCertificate(): Promise<StandInCertificate> {
  // A wildcard does not cover the bare domain, so each domain is named both ways; the Set drops
  // repeats.
  const names = ['localhost', ...new Set(DOMAINS.flatMap((domain) => [domain, `*.${domain}`]))];
  const altNames = [
    ...names.map((value) => ({ type: 2 as const, value })),
    { type: 7 as const, ip: '127.0.0.1' },
  ];
  const { private: key, cert } = await generate([{ name: 'commonName', value: 'Corvalo stand-ins' }], {
    keySize: 2048,
    algorithm: 'sha256',
    extensions: [{ name: 'subjectAltName', altNames }],
  });
  const folder = mkdtempSync(join(process.env.HOME ?? tmpdir(), '.stand-in-certificate-'));
  // Exit handlers cannot wait for asynchronous work, hence the synchronous removal.
  process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  const file = join(folder, 'certificate.pem');
  writeFileSync(file, cert);
  const publicKey = new X509Certificate(cert).publicKey.export({ type: 'spki', format: 'der' });
  return { key, cert, file, spki: createHash('sha256').update(publicKey).digest('base64') };
}
