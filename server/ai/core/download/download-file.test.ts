import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { startDownloadHost } from '../../../../tests/stand-ins/models/llamacpp-downloads';
import { getAppDataDir } from '../../../lib/app-data-dir';
import { announcedSize, downloadTo } from './download-file';

const host = await startDownloadHost();
const content = Buffer.alloc(1000);
const path = join(getAppDataDir(), 'archive');
host.files.set('whole', { content });
host.files.set('cut', { content, fault: 'cut' });
host.files.set('untold', { content, fault: 'no-length' });

afterAll(host.close);

it.each([
  [`${host.url}/cut`, 'Download interrupted: '],
  [`${host.url}/missing`, 'Download failed: HTTP 404'],
  ['http://127.0.0.1:1/whole', 'Refusing a non-https URL: http://127.0.0.1:1/whole'],
])('leaves no file after a failure (%#)', async (url, message) => {
  await expect(downloadTo(url, path, { httpsOnly: true })).rejects.toThrow(message);
  expect(existsSync(path)).toBe(false);
});

it('knows a size beforehand only when it is told one', async () => {
  const urls = [`${host.url}/whole`, `${host.url}/untold`, `${host.url}/missing`, 'https://127.0.0.1:1/'];
  const sizes = await Promise.all(urls.map((url) => announcedSize(url)));
  expect(sizes).toEqual([1000, undefined, undefined, undefined]);
});
