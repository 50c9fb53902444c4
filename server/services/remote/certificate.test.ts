import { createPrivateKey, X509Certificate } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { generate } from 'selfsigned';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createCertificate, ensureCerts } from './certificate';

vi.mock('node:fs/promises', { spy: true });

let parent: string;
let folder: string;

beforeEach(() => {
  parent = mkdtempSync(join(tmpdir(), 'corvalo-certs-'));
  folder = join(parent, 'data', 'certs');
});
afterEach(() => rmSync(parent, { recursive: true, force: true }));

it('makes a pair that fits together, and keeps it', async () => {
  const { keyPath, certPath } = await ensureCerts(folder);
  const read = () => [readFileSync(keyPath, 'utf8'), readFileSync(certPath, 'utf8')] as const;
  const [key, cert] = read();
  expect(new X509Certificate(cert).checkPrivateKey(createPrivateKey(key))).toBe(true);
  if (process.platform !== 'win32') expect(statSync(keyPath).mode & 0o777).toBe(0o600);
  expect(readdirSync(folder).sort()).toEqual(['cert.pem', 'key.pem']);

  await ensureCerts(folder);
  expect(read()).toEqual([key, cert]);
});

it.each(['key.pem', 'cert.pem'])('makes both anew when only %s is there', async (name) => {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, name), 'old');
  const { keyPath, certPath } = await ensureCerts(folder);
  const cert = new X509Certificate(readFileSync(certPath));
  expect(cert.checkPrivateKey(createPrivateKey(readFileSync(keyPath)))).toBe(true);
});

it('leaves no half pair behind when a file cannot be written', async () => {
  mkdirSync(join(folder, 'cert.pem.new', 'in-the-way'), { recursive: true });
  await expect(ensureCerts(folder)).rejects.toThrow();
  expect(readdirSync(folder)).toEqual(['cert.pem.new']);
});

it('waits for a virus scanner that looks at the new files', async () => {
  vi.mocked(rename).mockRejectedValueOnce(Object.assign(new Error('in use'), { code: 'EPERM' }));
  await ensureCerts(folder);
  expect(readdirSync(folder).sort()).toEqual(['cert.pem', 'key.pem']);
});

it.each([
  ['stays while it lasts', 'CVO Dev', 700, 820, true],
  ['is made anew a month before its end', 'CVO Dev', 800, 820, false],
  ['is made anew when Apple would refuse it', 'CVO Dev', 0, 3650, false],
  ["stays when it is the user's own", 'my-nas', 800, 3650, true],
])('a certificate %s', async (_, name, age, days, stays) => {
  const day = 24 * 60 * 60 * 1000;
  const begin = Date.now() - age * day;
  const pair = await generate([{ name: 'commonName', value: name }], {
    notBeforeDate: new Date(begin),
    notAfterDate: new Date(begin + days * day),
  });
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'key.pem'), pair.private);
  writeFileSync(join(folder, 'cert.pem'), pair.cert);
  const { certPath } = await ensureCerts(folder);
  expect(readFileSync(certPath, 'utf8') === pair.cert).toBe(stays);
});

it('keeps the old pair while no new one can be written', async () => {
  const { key, cert } = await createCertificate([], new Date('2016-03-01T10:20:30Z'));
  mkdirSync(join(folder, 'cert.pem.new', 'in-the-way'), { recursive: true });
  writeFileSync(join(folder, 'key.pem'), key);
  writeFileSync(join(folder, 'cert.pem'), cert);
  const { keyPath, certPath } = await ensureCerts(folder);
  expect([readFileSync(keyPath, 'utf8'), readFileSync(certPath, 'utf8')]).toEqual([key, cert]);
});

it('names this computer under all its addresses, for as long as Apple lets it', async () => {
  const now = new Date('2026-03-01T10:20:30Z');
  const cert = new X509Certificate((await createCertificate(['192.168.1.5', '10.0.0.7'], now)).cert);
  expect(cert.subjectAltName).toBe(
    'DNS:localhost, IP Address:127.0.0.1, IP Address:192.168.1.5, IP Address:10.0.0.7',
  );
  expect([cert.subject, cert.issuer]).toEqual(['CN=CVO Dev', 'CN=CVO Dev']);
  expect(new Date(cert.validFrom)).toEqual(now);
  expect(new Date(cert.validTo)).toEqual(new Date('2028-05-29T10:20:30Z'));
  expect(cert.publicKey.asymmetricKeyDetails?.modulusLength).toBe(2048);
});
