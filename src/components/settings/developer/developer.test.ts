/*
 * Checks the pure helpers behind the developer settings without rendering anything: reading log
 * lines and times, toggling a domain in the log filter, and choosing orphaned folders.
 */
import { expect, it } from 'vitest';
import { toggleDomain } from './DebugTagPicker';
import { formatLogTime, splitLogLines } from './log-lines';
import { toggleFolder } from './orphan-selection';

it('reads entries, and shows everything else as it stands there', () => {
  const entry = { ts: '2026-01-02T03:04:05.000Z', level: 'info', domain: 'db', message: 'Opened' };
  // In turn: a full entry whose source is not text, a blank line, an entry that loses its message
  // in JSON, valid JSON that is no record, and plain text.
  const lines = [
    JSON.stringify({ ...entry, op: 'open', context: { rows: 1 }, source: 7 }),
    '  ',
    JSON.stringify({ ...entry, message: undefined }),
    '[1]',
    'null',
    'Segmentation fault',
  ];
  expect(splitLogLines(lines.join('\r\n'))).toEqual([
    { ...entry, op: 'open', context: { rows: 1 } },
    ...[2, 3, 4, 5].map((at) => ({ raw: lines[at] })),
  ]);
  // Without a zone the time is read as local, so the result is the same on every machine.
  expect(formatLogTime('2026-01-02T23:04:05')).toBe('23:04:05');
  expect(formatLogTime('yesterday')).toBe('yesterday');
});

it.each([
  // filter, clicked, filter afterwards
  [[], 'db', ['db']],
  [['db', 'ui'], 'db', ['ui']],
  [['ui', 'db'], 'http', ['ui', 'db', 'http']],
  [['db'], 'db', []],
  [['jobs', 'db'], 'db', []],
] as const)('of the filter %j a click on %s leaves %j', (selected, clicked, expected) => {
  // In the last case jobs is not among the known domains, so it does not survive the click.
  expect(toggleDomain([...selected], clicked, ['http', 'db', 'ui'])).toEqual(expected);
});

it('chooses with a folder what lies in it, because it is deleted with it', () => {
  // The folder /ab begins with the same letters as /a but does not lie in it.
  const groups = ['/a', '/a/b', '/a/b/c', '/ab'].map((prefix) => ({ prefix, count: 1, tables: {} }));
  const after = (...clicks: string[]) =>
    [
      ...clicks.reduce(
        (selected, click) => toggleFolder(selected, click, groups),
        new Set<string>() as ReadonlySet<string>,
      ),
    ].sort();
  expect(after('/a')).toEqual(['/a', '/a/b', '/a/b/c']);
  // Releasing /a/b also releases /a, which would otherwise delete it all the same.
  expect(after('/a', '/a/b')).toEqual([]);
  expect(after('/a/b', '/ab')).toEqual(['/a/b', '/a/b/c', '/ab']);
});
