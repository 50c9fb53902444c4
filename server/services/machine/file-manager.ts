import { stat } from 'node:fs/promises';
import { dirname, extname, resolve } from 'node:path';
import { getMediaType } from '../../../common/library/media-types';
import { spawnGui } from '../../lib/process-gateway';

/**
 * Opens a path on the screen of the computer that runs the server, or with `select` shows it in its folder.
 * Nobody learns whether it worked.
 */
export async function showInFileManager(
  path: string,
  select: boolean,
  platform = process.platform,
): Promise<void> {
  const target = resolve(path);
  const [program, args] = await commandFor(target, select, platform);
  // Programs that xdg-open starts keep their outputs for as long as they are open.
  const child = spawnGui(program, args, { stdio: 'ignore', detached: platform !== 'win32' });
  child.on('error', () => {});
  child.unref();
}

async function commandFor(
  target: string,
  select: boolean,
  platform: NodeJS.Platform,
): Promise<[program: string, args: string[]]> {
  const isShown = select || !(await mayBeOpened(target, platform));
  if (platform === 'win32') return ['explorer', isShown ? ['/select,', target] : [target]];
  if (platform === 'darwin') return ['open', isShown ? ['-R', target] : [target]];
  return ['xdg-open', [isShown ? dirname(target) : target]];
}

/** To open a file may mean to run it, and any remote browser may have uploaded it. */
async function mayBeOpened(target: string, platform: NodeJS.Platform): Promise<boolean> {
  const stats = await stat(target).catch(() => undefined);
  if (stats?.isDirectory()) return true;
  return platform !== 'win32' && (!stats || getMediaType(extname(target)) !== null);
}
