import { join } from 'node:path';

const APP_DIR_NAME = 'corvalo';

/**
 * The folder that holds everything Corvalo keeps for this user. Read from the environment at every call, and
 * importing nothing of ours, so that the logger and the desktop shell can use it before anything else runs.
 */
export function getAppDataDir(): string {
  const root = process.env.APPDATA || process.env.HOME || join(process.cwd(), '.data');
  return join(root, APP_DIR_NAME);
}
