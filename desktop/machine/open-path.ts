import { existsSync } from 'node:fs';
import { spawnGui } from '../../server/lib/process-gateway';

/** An opener that still runs after this time has found its program: on Linux it may wait for that to end. */
const PATIENCE_MS = 3000;

/** Opens a file or folder in its default program. Answers an empty text, or what went wrong. */
export function openPath(path: string): Promise<string> {
  if (!existsSync(path)) return Promise.resolve(`There is no such file: ${path}`);
  const { platform } = process;
  // Explorer's exit code says nothing.
  const isSilent = platform === 'win32';
  const program = isSilent ? 'explorer' : platform === 'darwin' ? 'open' : 'xdg-open';
  return new Promise((resolve) => {
    const child = spawnGui(program, [path], { stdio: 'ignore', detached: !isSilent });
    const patience = setTimeout(resolve, PATIENCE_MS, '');
    const answer = (text: string) => {
      clearTimeout(patience);
      resolve(text);
    };
    child.on('error', (error) => answer(`${program} could not be started: ${error.message}`));
    child.on('exit', (code) => answer(code === 0 || isSilent ? '' : `No program could open ${path}`));
    child.unref();
  });
}
