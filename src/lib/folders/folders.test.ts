import { afterEach, expect, test, vi } from 'vitest';
import { serve } from '../../../tests/page/serve';
import { deleteFolder, moveFolder, tryCountFolderFiles } from './folders';

afterEach(() => vi.unstubAllGlobals());

function answerWith(status: number, body: unknown): void {
  const text = typeof body === 'string' ? body : JSON.stringify(body);
  serve({ '*': () => new Response(text, { status }) });
}

test.each([
  [200, { path: '/b/a' }, { path: '/b/a' }],
  [200, { error: 'Disk full' }, { error: { code: 'Disk full' } }],
  [
    409,
    { error: { code: 'folders.alreadyExists', message: 'x' } },
    { error: { code: 'folders.alreadyExists', message: 'x' } },
  ],
  [500, '<html>', { error: { code: 'folders.moveFailed' } }],
])('moving a folder, answered with %i %o', async (status, body, expected) => {
  answerWith(status, body);
  expect(await moveFolder('/a', '/b')).toEqual(expected);
});

test.each([
  [200, { count: 0 }, 0],
  [200, {}, null],
  [404, { count: 3 }, null],
])('counting a folder, answered with %i %o', async (status, body, expected) => {
  answerWith(status, body);
  expect(await tryCountFolderFiles('/a')).toBe(expected);
});

test('a refused deletion gives the error to word', async () => {
  const error = { code: 'folders.notEmpty', message: 'Folder is not empty' };
  answerWith(400, { error });
  expect(await deleteFolder('/a')).toEqual(error);
  answerWith(502, '<html>');
  await expect(deleteFolder('/a')).rejects.toThrow('Server error (502)');
});
