import { execFileSync } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import { mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, afterEach, expect, test } from 'vitest';
import { getAppDataDir } from '../../lib/app-data-dir';
import { isPinnedProvisioned, provisionPinnedOllama, removePinnedOllama } from './pinned';
import { pinnedOllamaBinaryPath, pinnedOllamaDir } from './runtime';

const source = join(process.env.HOME!, 'source');
mkdirSync(source);
for (const name of ['ollama', 'library'])
  writeFileSync(join(source, name), randomBytes(200_000), { mode: 0o600 });
const pack = (...names: string[]) => execFileSync('tar', ['-czf', '-', '-C', source, ...names]);
const whole = pack('ollama', 'library');
const listOf = (archive: Buffer) =>
  `${'0'.repeat(64)}  x-ollama-darwin.tgz\r\n${createHash('sha256').update(archive).digest('hex').toUpperCase()} *./ollama-darwin.tgz\r\n`;

let release: { archive: Buffer; list?: string; size?: number };
let downloads = 0;
const server = createServer(({ method, url }, res) => {
  const { archive, list = listOf(archive), size = archive.length } = release;
  if (url === '/sha256sum.txt') return res.end(list);
  if (method === 'GET') downloads++;
  res.writeHead(200, { 'Content-Length': size }).end(archive);
}).listen(0, '127.0.0.1');

function provision(report?: Parameters<typeof provisionPinnedOllama>[0], signal?: AbortSignal) {
  const releaseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return provisionPinnedOllama(report, { platform: 'darwin', releaseUrl, signal });
}

const leftOver = () => readdirSync(getAppDataDir()).filter((name) => name.startsWith('ollama'));

afterEach(removePinnedOllama);
afterAll(() => void server.close());

test('is downloaded once, however often it is asked for, and can be removed', async () => {
  release = { archive: whole };
  const phases = new Set<string>();
  await Promise.all([provision(({ phase }) => phases.add(phase)), provision()]);
  expect([downloads, ...phases]).toEqual([1, 'download', 'verify', 'extract']);
  expect(readdirSync(pinnedOllamaDir())).toEqual(['library', 'ollama']);
  expect(statSync(pinnedOllamaBinaryPath()).mode & 0o777).toBe(0o755);
  await removePinnedOllama();
  expect(isPinnedProvisioned()).toBe(false);
});

test.each([
  ['disk-space', 'need ~2000000 GB free', { archive: whole, size: 1e15 }],
  ['checksum', 'Could not fetch', { archive: whole, list: '' }],
  ['checksum', 'Checksum mismatch', { archive: whole, list: listOf(pack('ollama')) }],
  ['extract', 'Extraction failed', { archive: whole.subarray(0, 100_000) }],
  ['extract', 'was not found', { archive: pack('library') }],
])('%s (%s) leaves nothing behind', async (reason, text, served) => {
  release = served;
  await expect(provision()).rejects.toMatchObject({ reason, message: expect.stringContaining(text) });
  expect(leftOver()).toEqual([]);
});

test('a cancelled download leaves nothing behind, and Linux has none', async () => {
  release = { archive: whole, size: whole.length + 1 };
  const stop = new AbortController();
  await expect(provision(() => stop.abort(), stop.signal)).rejects.toThrow('Download interrupted: ');
  expect(leftOver()).toEqual([]);
  await expect(provisionPinnedOllama(undefined, { platform: 'linux' })).rejects.toMatchObject({
    reason: 'unsupported-os',
  });
});
