import { afterEach, expect, it, vi } from 'vitest';
import { inMemory, s3Upload } from './s3-upload';

const REFUSAL = `<Error><Code>SignatureDoesNotMatch</Code><AWSAccessKeyId>secret-id</AWSAccessKeyId>
<SignatureProvided>secret-signature</SignatureProvided><CanonicalRequest>POST
x-amz-security-token:secret-token</CanonicalRequest><CanonicalRequestBytes>secret-bytes</CanonicalRequestBytes>
<Token-0>secret-token</Token-0><RequestId>7</RequestId></Error>`;

vi.mock('./esp-request', () => ({ espFetch: async () => ({ json: () => ({}) }) }));
vi.mock('../../../../lib/http-client', () => ({
  httpRequest: async () => ({ ok: false, headers: {}, text: async () => REFUSAL }),
}));

afterEach(() => vi.unstubAllEnvs());

it('tells why the bucket refused, without the credentials that its answer repeats', async () => {
  vi.stubEnv('CVO_GETTY_UPLOAD_HOST', 'bucket.test');
  const content = inMemory(Buffer.from('picture'));
  const failure = await s3Upload({
    access: { cookie: '' },
    key: 'k',
    content,
    contentType: 'image/jpeg',
  }).catch(String);
  expect(failure).toMatch(/S3 initiate failed: .*SignatureDoesNotMatch.*<RequestId>7/s);
  expect(failure).not.toContain('secret');
});
