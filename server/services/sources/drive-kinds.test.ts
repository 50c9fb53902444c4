import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createDriveKinds, type RunTool } from './drive-kinds';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** A system whose passes the test ends by hand, each with what it prints or with nothing for a failure. */
function system(platform: NodeJS.Platform) {
  const passes: { end(stdout?: string): void; kill: ReturnType<typeof vi.fn> }[] = [];
  const runTool: RunTool = (_program, _args, _options, done) => {
    const kill = vi.fn();
    passes.push({
      end: (stdout) => done(stdout === undefined ? new Error('failed') : null, stdout ?? ''),
      kill,
    });
    return { kill };
  };
  const kinds = createDriveKinds(platform, runTool);
  /** Asks as a probe does; true when the probe has to wait. */
  const ask = (root: string) => kinds.driveKindWait(root) !== undefined;
  return { kinds, passes, ask };
}

test('starts nothing on Linux, nor before it is told to', () => {
  const linux = system('linux');
  linux.kinds.startDriveKinds();
  linux.kinds.noteRootSettled('/a', true);
  const windows = system('win32');
  for (const { kinds, passes, ask } of [linux, windows]) {
    expect([kinds.driveKindOf('\\\\NAS\\a'), kinds.isRootAbsent('/a'), ask('C:\\a'), ask('/a')]).toEqual([
      'unknown',
      false,
      false,
      false,
    ]);
    expect(passes).toHaveLength(0);
  }
});

test('a probe waits for the running pass, but no longer than 2 s', async () => {
  const { kinds, passes } = system('win32');
  kinds.startDriveKinds();
  expect(kinds.driveKindOf('\\\\NAS\\a')).toBe('network');
  let ended = 0;
  void kinds.driveKindWait('C:\\a')?.then(() => ended++);
  await vi.advanceTimersByTimeAsync(1999);
  expect(ended).toBe(0);
  await vi.advanceTimersByTimeAsync(1);
  expect(ended).toBe(1);

  let kindAtEnd = '';
  void kinds.driveKindWait('C:\\a')?.then(() => {
    kindAtEnd = kinds.driveKindOf('C:\\a');
  });
  passes[0]?.end('C:\\|Fixed');
  await vi.advanceTimersByTimeAsync(0);
  expect(kindAtEnd).toBe('local');
  expect(passes).toHaveLength(1);
});

test('a pass that hangs is killed after 5 s, and its late answer plays no part', async () => {
  const { kinds, passes } = system('darwin');
  kinds.startDriveKinds();
  kinds.driveKindOf('/a');
  await vi.advanceTimersByTimeAsync(5000);
  expect(passes[0]?.kill).toHaveBeenCalledOnce();
  passes[0]?.end('/dev/disk1 on / (apfs, local)');
  expect(kinds.driveKindOf('/a')).toBe('unknown');
});

test('passes that place nothing new come ever more rarely', async () => {
  const { kinds, passes, ask } = system('win32');
  kinds.startDriveKinds();
  passes[0]?.end('C:\\|Fixed');
  for (const pause of [30_000, 60_000, 120_000, 240_000, 300_000, 300_000]) {
    const count = passes.length;
    await vi.advanceTimersByTimeAsync(pause - 1);
    expect(ask('Q:\\a')).toBe(false);
    await vi.advanceTimersByTimeAsync(1);
    expect(ask('Q:\\a')).toBe(true);
    expect(passes).toHaveLength(count + 1);
    passes.at(-1)?.end('C:\\|Fixed');
  }
});

test('three failures in a row end the passes until the workspaces change; known kinds stay', async () => {
  const { kinds, passes, ask } = system('win32');
  kinds.startDriveKinds();
  passes[0]?.end('C:\\|Fixed');
  expect(kinds.driveKindOf('C:\\a')).toBe('local');
  for (const output of [undefined, 'no drive at all', undefined]) {
    await vi.advanceTimersByTimeAsync(300_000);
    ask('Q:\\a');
    passes.at(-1)?.end(output);
  }
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(ask('Q:\\a')).toBe(false);
  expect(kinds.driveKindOf('C:\\a')).toBe('local');

  kinds.invalidateDriveKinds();
  expect(passes).toHaveLength(4);
  expect(ask('Q:\\a')).toBe(true);
  passes.at(-1)?.end('E:\\|Fixed');
  expect(kinds.driveKindOf('C:\\a')).toBe('local');
});

test('a root that went away is placed again only by a pass that began later', () => {
  const { kinds, passes, ask } = system('win32');
  kinds.startDriveKinds();
  kinds.driveKindOf('E:\\a');
  kinds.noteRootSettled('E:\\a', true);
  passes[0]?.end('E:\\|Removable');
  expect([kinds.driveKindOf('E:\\a'), kinds.isRootAbsent('E:\\a')]).toEqual(['unknown', true]);

  kinds.noteRootSettled('E:\\a', false);
  expect(kinds.isRootAbsent('E:\\a')).toBe(false);
  expect(ask('E:\\a')).toBe(true);
  passes[1]?.end('E:\\|Network');
  expect(kinds.driveKindOf('E:\\a')).toBe('network');
});
