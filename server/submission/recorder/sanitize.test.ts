import { expect, test } from 'vitest';
import { createMasker } from '../../lib/logger/mask';
import { cutText } from './bound';
import { finishReply, maskRequest, type SanitizeInput, stripAndShape } from './sanitize';
import { htmlShape, jsonShape, textShape } from './shape';
import { PLACEHOLDER_EMAIL, stripHtml } from './strip';

const masker = createMasker({ homeDir: '/home/jane', hostName: 'janes-desk', salt: '0'.repeat(64) });

async function sanitize(given: Partial<SanitizeInput>) {
  const input: SanitizeInput = { expected: 'json', body: '', url: '', keepWholePage: false, ...given };
  const { stripped } = await stripAndShape(input);
  return { ...finishReply(stripped, input, masker), bodyKind: stripped.kind };
}

test.each([
  ['<script a="x>y">let k = 1</SCRIPT ><style>p{}', '<script a="x>y"></SCRIPT ><style>'],
  [
    "<input value = abc TYPE='Hidden'><input type=radio value=ok>",
    `<input value = "" TYPE='Hidden'><input type=radio value=ok>`,
  ],
  [
    '<input type="text" id="secret" value="x"><input value="y">',
    '<input type="text" id="secret" value=""><input value="">',
  ],
  ['<!-- <input type=password value="x"> -->', '<!-- <input type=password value=""> -->'],
  ['<meta content="abc" name="X-XSRF">', '<meta content="" name="X-XSRF">'],
  [
    '<img src="data:image/png;base64,AAAA" alt=a.JPG?sig=1>',
    '<img src="data:<stripped>" alt=a.JPG?<stripped>>',
  ],
  [`<p>{'CSRF-Token' : "abc"}</p>`, `<p>{'csrf_token': "REDACTED"}</p>`],
  ['<a h="X-CSRF-Token: 3f9a1c07d2b84e56">', '<a h="X-CSRF-Token REDACTED>'],
  ['@ -jane.d+1@mail.example.com, a@b', `@ -${PLACEHOLDER_EMAIL}, a@b`],
])('strips %s', (html, stripped) => {
  expect(stripHtml(html)).toBe(stripped);
});

test('shapes keep the structure and no value', () => {
  expect(jsonShape({ id: 1, items: [{ name: 'a' }, { name: null }], 12345: true })).toBe(
    '{<key>:bool,id:num,items:[{name:null|str}]}',
  );
  expect(jsonShape([{ 'a.JPG': [], 'a b': {} }, 1])).toBe('[num|{<key>:[],"a b":{}}]');
  expect(htmlShape('<div id="row-12" class=x><span></span><span></span><img src=a></div>')).toBe(
    'div{id=row-#}[span,img(src)]',
  );
  expect(htmlShape('<!-- <i> --></p><a/><b/><a/><ul><li>1 < 2<script><i></script>')).toBe(
    'a,b,a,ul[li[script]]',
  );
  expect(textShape('Sent  x/IMG_1.jpg (3)\r\n\nSent x/b.mov (41)\ndone')).toBe('Sent x/<file> (#)\ndone');
});

test.each([
  [' <html>', 'html'],
  ['Bad gateway', 'text'],
  ['null', 'json'],
])('%s in place of JSON is kept as %s', async (body, bodyKind) => {
  expect(await sanitize({ body })).toMatchObject({ bodyKind });
});

test.each([
  [false, 'x', 25],
  [true, 'x', 100],
  [true, 'x '.repeat(3000), 25],
])('lists are trimmed: case %#', async (keepWholePage, item, kept) => {
  const { truncated } = await sanitize({
    body: JSON.stringify({ data: [{ items: Array(120).fill(item) }] }),
    keepWholePage,
  });
  expect(truncated).toEqual({ arrays: [{ path: 'data[0].items', kept, total: 120 }], bytesDropped: 0 });
});

test('JSON that is cut as text loses its secrets all the same', async () => {
  const { body } = await sanitize({
    body: JSON.stringify({ accessToken: 'abc123', text: 'word '.repeat(200_000) }),
  });
  expect(body).toMatch(/…\[truncated by CVO: \d+ bytes dropped\]$/);
  expect(body).not.toContain('abc123');
});

test('a cut ends at a delimiter', () => {
  expect(cutText('<p>éé</p>', 6, 'tag')).toEqual({ kept: '<p>', bytesDropped: 8 });
  expect(cutText('é jane@example.com', 12, 'space')).toEqual({ kept: 'é', bytesDropped: 17 });
  expect(cutText('abcdef', 3, 'space')).toEqual({ kept: '', bytesDropped: 6 });
});

test('megabytes without a delimiter do not hold up the server', async () => {
  const body = 'a.'.repeat(1_000_000);
  for (const expected of ['html', 'text'] as const)
    expect((await sanitize({ expected, body })).bodyKind).toBe(expected);
});

test.each([
  ['https://host.test/a%20b?token=abc&page=2#x', '/a%20b', 'token=<token>&page=2'],
  ['https://host.test', '/', ''],
  ['', '', ''],
])('of the address "%s" no host and no secret is kept', (url, path, query) => {
  expect(maskRequest(url, masker)).toEqual({ path, query });
});
