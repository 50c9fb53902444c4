/*
 * Checks how an unplugged drive is recognised, from two sides: from a 503 answer of the server,
 * which becomes a typed error with its own wording and no retries, and from the availability of
 * the workspaces, which marks the files below them. Both leave alone what they cannot attribute to
 * a drive.
 */
import { expect, test } from 'vitest';
import { describeServerError } from '../client/api';
import { initI18n } from '../text/i18n';
import {
  findUnavailableRoot,
  markUnavailableFiles,
  parseSourceUnavailable,
  retryUnlessSourceUnavailable,
  SourceUnavailableError,
} from './sources';

const refusal = (error: unknown) => ({ ok: false, status: 503, body: { error } });

// "asleep" is not among the known states. It still counts as an unavailable drive and falls back
// to "unreachable".
test.each([
  ['notMounted', 'notMounted'],
  ['asleep', 'unreachable'],
])('a refusal with the state %s tells that the drive is %s', (state, expected) => {
  const answer = refusal({ code: 'folders.sourceUnavailable', root: 'D:\\Photos', state });
  const error = parseSourceUnavailable(answer, 'D:\\Photos\\a');
  expect(error).toMatchObject({ root: 'D:\\Photos', state: expected, path: 'D:\\Photos\\a' });
  // Even with no failure counted so far there is no retry, whereas an ordinary error gets three.
  expect(retryUnlessSourceUnavailable(0, error)).toBe(false);
});

// Status 503 alone proves nothing: the code must match and the root must be a string. A null body
// must not throw either.
test.each([
  ['no root', refusal({ code: 'folders.sourceUnavailable' })],
  ['another code', refusal({ code: 'server.busy', root: '/a' })],
  ['a plain text', refusal('Busy')],
  ['no JSON', { ok: false, status: 503, body: null }],
])('a 503 with %s is an ordinary failure', (_case, answer) => {
  expect(parseSourceUnavailable(answer)).toBeNull();
});

test('the error is worded like any other of the server', () => {
  const { t } = initI18n();
  const words = (state: 'denied' | 'missing') =>
    describeServerError(new SourceUnavailableError('/a', state), t);
  expect(words('denied')).toContain('permission');
  expect(words('missing')).toContain('connected');
});

/**
 * The second workspace lies inside the first and is spelled differently, so a file in 2024 is
 * available although the outer one is missing. The last was never probed and counts as available.
 */
const workspaces = [
  { path: 'D:\\Photos', availability: 'missing' },
  { path: 'd:/photos/2024', availability: 'ok' },
  { path: '/Volumes/NAS', availability: 'notMounted' },
  { path: '/new' },
] as const;

test.each([
  ['D:\\Photos\\2023\\a.jpg', { root: 'D:\\Photos', state: 'missing' }],
  ['D:\\Photos\\2024\\a.jpg', null],
  ['/Volumes/NAS2/a.jpg', null],
  ['/new/a.jpg', null],
  ['/elsewhere/a.jpg', null],
])('%s is unavailable with %o', (path, expected) => {
  expect(findUnavailableRoot(path, workspaces)).toEqual(expected);
});

test('marks the files that cannot be reached and otherwise keeps the list', () => {
  const files = [{ path: 'D:\\Photos\\a.jpg' }, { path: '/new/b.jpg' }];
  const [away, there] = markUnavailableFiles(files, workspaces);
  expect(away).toEqual({ path: 'D:\\Photos\\a.jpg', sourceUnavailable: 'missing' });
  // An unaffected file stays the same object, and only the marked one is copied.
  expect(there).toBe(files[1]);
  const reachable = files.slice(1);
  // Some workspaces are away, so the list does get checked file by file; it comes back itself
  // because no file was marked.
  expect(markUnavailableFiles(reachable, workspaces)).toBe(reachable);
});
