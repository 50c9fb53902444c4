/**
 * The one place that starts other programs. The server runs in a windowed process, so on Windows every
 * console program would flash up a console of its own unless its start asks for none; a program that shows a
 * window must never be started with that request, since it also hides the program's main window. Hence two
 * families: the console one (ExifTool, PowerShell queries, clipboard tools …) and the GUI one (file managers,
 * file and application choosers). None of them waits synchronously: that would stop the whole server. Each start holds
 * it for a moment, though, so what is run for every file goes through `apart/run-apart.ts`.
 */
import {
  type ChildProcess,
  type ChildProcessWithoutNullStreams,
  type ExecException,
  type ExecFileException,
  type ExecFileOptionsWithStringEncoding,
  type ExecOptionsWithStringEncoding,
  exec,
  execFile,
  type SpawnOptions,
  type SpawnOptionsWithoutStdio,
  spawn,
} from 'node:child_process';
import { promisify } from 'node:util';

/** Called when the program has ended, with all it has written. */
export type ProcessCallback = (
  error: ExecException | ExecFileException | null,
  stdout: string,
  stderr: string,
) => void;

const KNOWN_GUI_PROGRAMS = new Set(['explorer', 'explorer.exe', 'openwith.exe', 'open', 'xdg-open']);

export function spawnConsole(
  program: string,
  args?: readonly string[],
  options?: SpawnOptionsWithoutStdio,
): ChildProcessWithoutNullStreams;
export function spawnConsole(program: string, args: readonly string[], options: SpawnOptions): ChildProcess;
export function spawnConsole(program: string, args: readonly string[] = [], options?: SpawnOptions) {
  refuseGuiProgram(program, 'spawnConsole');
  return spawn(program, args, withoutWindow(options) as SpawnOptions);
}

/** Runs a full command line through the system's shell. */
export function execConsole(
  commandLine: string,
  options?: ExecOptionsWithStringEncoding | ProcessCallback,
  callback?: ProcessCallback,
): ChildProcess {
  if (typeof options === 'function') return execConsole(commandLine, undefined, options);
  return exec(commandLine, withoutWindow(options) as ExecOptionsWithStringEncoding, callback);
}

export function execFileConsole(
  program: string,
  args: readonly string[] = [],
  options?: ExecFileOptionsWithStringEncoding | ProcessCallback,
  callback?: ProcessCallback,
): ChildProcess {
  refuseGuiProgram(program, 'execFileConsole');
  if (typeof options === 'function') return execFileConsole(program, args, undefined, options);
  return execFile(program, args, withoutWindow(options) as ExecFileOptionsWithStringEncoding, callback);
}

const execFilePromise = promisify(execFile);

/** Rejects with an error that carries `code`, `stdout` and `stderr`. */
export function execFileAsync(
  program: string,
  args: readonly string[] = [],
  options?: ExecFileOptionsWithStringEncoding,
): Promise<{ stdout: string; stderr: string }> {
  return execFilePromise(program, args, withoutWindow(options) as ExecFileOptionsWithStringEncoding);
}

export function spawnGui(
  program: string,
  args: readonly string[] = [],
  options?: SpawnOptions,
): ChildProcess {
  return spawn(program, args, options as SpawnOptions);
}

export function execFileGui(
  program: string,
  args?: readonly string[] | ProcessCallback,
  options?: ExecFileOptionsWithStringEncoding | ProcessCallback,
  callback?: ProcessCallback,
): ChildProcess {
  if (typeof args === 'function') return execFileGui(program, [], undefined, args);
  if (typeof options === 'function') return execFileGui(program, args, undefined, options);
  return execFile(program, args ?? [], options as ExecFileOptionsWithStringEncoding, callback);
}

function withoutWindow<Options extends object>(options: Options | undefined): Options | undefined {
  return process.platform === 'win32' ? ({ ...options, windowsHide: true } as unknown as Options) : options;
}

function refuseGuiProgram(program: string, member: string): void {
  const name = program.split(/[\\/]/).at(-1) ?? '';
  if (!KNOWN_GUI_PROGRAMS.has(name.toLowerCase())) return;
  throw new Error(
    `proc: "${program}" is a known GUI target and must not be launched through ${member}. ` +
      'Use the GUI family (spawnGui / execFileGui) instead.',
  );
}
