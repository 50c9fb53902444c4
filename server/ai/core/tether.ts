import type { ChildProcess } from 'node:child_process';
import type { Socket } from 'node:net';
import { spawnConsole } from '../../lib/process-gateway';

/**
 * Ends a model server when this program is killed or crashes; it would hold gigabytes for nobody. A shell waits on a
 * pipe that only we hold, and the system closes that however we end. Windows ends a program's children by itself.
 */
export function endWithThisProgram(server: ChildProcess): void {
  if (process.platform === 'win32' || server.pid === undefined) return;
  const tether = spawnConsole('/bin/sh', ['-c', 'read _; kill "$0"', `${server.pid}`], {
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  // Without a shell the server runs as well, and only a crash leaves it behind.
  tether.on('error', () => {}).unref();
  (tether.stdin as Socket | null)?.unref();
  // Its number may soon be another program's.
  server.once('exit', () => tether.kill('SIGKILL'));
}
