import { resolve } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import { debugError, debugLog } from '../../lib/logger/debug-log';
import { execFileGui, type ProcessCallback } from '../../lib/process-gateway';
import { openWithApp } from './open-with';

vi.mock('../../lib/process-gateway', () => ({ execFileGui: vi.fn() }));
vi.mock('../../lib/logger/debug-log', () => ({ debugError: vi.fn(), debugLog: vi.fn() }));

type Answer = Parameters<ProcessCallback>;

/** Each program that is started ends at once with the next of these. */
function answerWith(...answers: Answer[]): void {
  vi.mocked(execFileGui).mockImplementation((...args) => {
    const done = args.findLast((arg) => typeof arg === 'function') as ProcessCallback;
    done(...(answers.shift() ?? [null, '', '']));
    return undefined as never;
  });
}

const started = () => vi.mocked(execFileGui).mock.calls.map(([program, args]) => [program, args]);

beforeEach(() => {
  vi.clearAllMocks();
});

const awkward = `/Photos/it's "so" \\ $(odd).jpg`;

it.each<[NodeJS.Platform, string]>([
  ['win32', 'C:\\Windows\\System32\\OpenWith.exe'],
  ['linux', 'xdg-open'],
])('hands the file to the opener of %s', (platform, program) => {
  answerWith();
  openWithApp(awkward, platform);
  openWithApp('-a.jpg', platform);
  expect(started()).toEqual([
    [program, [awkward]],
    [program, [resolve('-a.jpg')]],
  ]);
});

it('opens the file in the application that was chosen on a Mac', () => {
  answerWith([null, '/Applications/Pixel Editor.app/\n', '']);
  openWithApp(awkward, 'darwin');
  expect(started()).toEqual([
    ['osascript', expect.not.arrayContaining([expect.stringContaining('Photos')])],
    ['open', ['-a', '/Applications/Pixel Editor.app/', awkward]],
  ]);
});

it.each<[string, Answer, errors: number]>([
  ['cancelled', [new Error('failed'), '', 'execution error: User canceled. (-128)'], 0],
  ['impossible', [new Error('failed'), '', 'no display'], 1],
  ['empty', [null, '\n', ''], 0],
])('opens nothing when the choice was %s', (_case, answer, errors) => {
  answerWith(answer);
  openWithApp(awkward, 'darwin');
  expect(started()).toHaveLength(1);
  expect(debugError).toHaveBeenCalledTimes(errors);
  expect(debugLog).toHaveBeenCalledTimes(errors ? 1 : 2);
});
