import { describe, expect, it } from 'vitest';
import { buildTextMasker, classifyKey, classifyRecordedKey, keySegments } from './mask-rules';

const tagEmail = () => '<email#12ab>';

function maskerFor(homeDir: string, hostName: string) {
  return buildTextMasker({ homeDir, hostName, tagEmail, caseInsensitivePaths: homeDir.startsWith('C:') });
}

const onLinux = maskerFor('/home/ann', 'studio-pc');
const onWindows = maskerFor('C:\\Users\\Ann Lee', 'nas');

describe('text masking', () => {
  it.each([
    ['Authorization: Bearer abc.def', 'Authorization: <cookie>'],
    ['"set-cookie":"a"  Cookie:a=1; b=2\nnext', '"set-cookie":"a"  Cookie: <cookie>\nnext'],
    ['got eyJhbGci.eyJzdWIi.c2ln, done', 'got <token>, done'],
    ['BEARER  abc/def== and on', 'BEARER <token> and on'],
    [
      'http://a.b/?code=x&state=y&amp;sid=z#auth=q',
      'http://a.b/?code=<token>&state=y&amp;sid=<token>#auth=<token>',
    ],
    ['http://a.b/?to=c%3Ftoken%3Dabc%26page%3D2', 'http://a.b/?to=c%3Ftoken%3D<token>%26page%3D2'],
    ['http://a.b/?x=eyJa.b.c&key=1&keywords=2', 'http://a.b/?x=<token>&key=<token>&keywords=2'],
    ['https://name:p@ss:word@my-server/v1?key=1', 'https://<secret>@my-server/v1?key=<token>'],
    ['{"at":"http://a.b:80","by":"@me"}', '{"at":"http://a.b:80","by":"@me"}'],
    ['no url: ?token=abc', 'no url: ?token=abc'],
    ['open /home/ann/a.jpg and \\home\\ann', 'open ~/a.jpg and ~'],
    ['/home/ann2/a /home/ann.old/b', '~/a ~/b'],
    ['x:/home/ann2 x:/home/ann.old', 'x:/home/ann2 x:/home/ann.old'],
    ['file:///home/bob/a.jpg D:/users/bob/b', 'file://~/a.jpg ~/b'],
    ['copy to \\\\server-2\\share', 'copy to \\\\<host>\\share'],
    ['from Ann@Mail.example.com, icon@2x.png', 'from <email#12ab>, icon@2x.png'],
    [
      '192.168.1.20:80 127.0.0.1 0.0.0.0 300.1.1.1 1.2.3.4.5',
      '<ip>:80 127.0.0.1 0.0.0.0 300.1.1.1 1.2.3.4.5',
    ],
    ['at 12:30:45 a :: b fe80::1 aa:bb:cc:dd:ee:ff', 'at 12:30:45 a :: b <ip> <ip>'],
    ['on STUDIO-PC, not studio-pc-2', 'on <host>, not studio-pc-2'],
  ])('%s', (text, masked) => {
    expect(onLinux(text)).toBe(masked);
    expect(onLinux(masked)).toBe(masked);
  });

  it('finds the home folder of Windows in any case and with either separator', () => {
    expect(onWindows('c:/users/ann lee/a.jpg C:\\\\Users\\\\Ann Lee')).toBe('~/a.jpg ~');
  });

  it('leaves a host name of three letters alone', () => {
    expect(onWindows('on nas')).toBe('on nas');
  });

  /** Texts in which one replacement gives another rule a new place to match. */
  it.each([
    ['/home/ann', 'studio', 'studio/home/ann studio::1 ::1:studio studio\\\\nas\\share'],
    ['/home/ann', 'studio', 'sftp://192.168.1.5/home/ann ann@x.com\\\\nas bearer \\home\\ann'],
    ['/home/ann', 'studio', 'a@x.com%2Cb@x.com \\\\one\\\\two\\\\three'],
    ['/Users/Ann Lee', 'studio', 'http://localhost/?path=/Users/Ann Lee/a.jpg&token=abc'],
    ['/home/ann', 'host', 'host \\\\nas 10.0.0.1 a@x.com'],
    ['/home/ann', 'token', 'http://a/?token=1 token bearer abc'],
    ['/home/ann', 'email', 'email a@x.com'],
    ['/home/ann', '12ab', '12ab a@x.com'],
  ])('changes nothing the second time (home %s, machine %s)', (homeDir, hostName, text) => {
    const mask = maskerFor(homeDir, hostName);
    const once = mask(text);
    expect(once).not.toBe(text);
    expect(once).not.toContain('<<');
    expect(mask(once)).toBe(once);
  });
});

describe('keys', () => {
  it.each([
    ['maxTokens', ['max', 'tokens']],
    ['APIKey', ['api', 'key']],
    ['Set-Cookie', ['set', 'cookie']],
    ['user__name.first', ['user', 'name', 'first']],
  ])('splits %s', (key, segments) => {
    expect(keySegments(key)).toEqual(segments);
  });

  it.each([
    ['Set-Cookie', '<cookie>', '<cookie>'],
    ['accessToken', '<secret>', '<secret>'],
    ['x-api-key', '<secret>', '<secret>'],
    ['maxTokens', null, null],
    ['passed', null, null],
    ['key', null, '<secret>'],
    ['X-CSRF-Hash', null, '<secret>'],
    ['keywords', null, null],
  ])('%s counts as %s in logs and as %s in recorded replies', (key, logged, recorded) => {
    expect(classifyKey(key)).toBe(logged);
    expect(classifyRecordedKey(key)).toBe(recorded);
  });
});
