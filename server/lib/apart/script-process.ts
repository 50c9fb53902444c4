import type { ChildProcess, SpawnOptions } from 'node:child_process';
import { once } from 'node:events';
import { spawnConsole } from '../process-gateway';
import { programFile } from '../program-dir';

export interface ScriptProcess {
  child: ChildProcess;
  /** Never fails. Tells why it has ended, or that it has never begun. */
  ended: Promise<string>;
}

/**
 * Runs a file of `server/scripts` in a process of its own, which does not keep the program running. The script has to
 * end itself when the channel closes: that is how it learns that the program has ended, however that was.
 */
export function startScript(name: string, options?: SpawnOptions): ScriptProcess {
  return startApart(`server/scripts/${name}`, options);
}

/** The same for a built program, by its path from the program's own folder. */
export function startApart(path: string, options: SpawnOptions = {}): ScriptProcess {
  const child = spawnConsole(process.execPath, [programFile(path)], {
    ...options,
    // It would start as many threads as the server needs for shares, and Windows sets memory aside for each.
    env: { ...process.env, UV_THREADPOOL_SIZE: '8' },
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
  });
  child.unref();
  child.channel?.unref();
  const ended = once(child, 'exit').then(
    ([code, signal]) => `its process has ended (${signal ?? code})`,
    (error: Error) => `its process has failed: ${error.message}`,
  );
  // Also for what it reports later.
  child.on('error', () => {});
  return { child, ended };
}
