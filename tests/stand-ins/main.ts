import { createServer } from '../../server/app';
import { addRoot } from '../../server/services/library/watch/folder-watcher';
import { addWorkspace, invalidateSourceRoots } from '../../server/services/sources/workspaces';
import { setSetting } from '../../server/services/storage/settings';
import { STAND_INS } from './list';
import { type StandInName, startStandIns } from './starter';

/** The program behind `tools/stand-ins.mjs`, which has chosen the data folder. Gives the way to end it. */
export async function serveBesideStandIns(options: { port: number; staticDir: string; library: string }) {
  const { port, staticDir, library } = options;
  const corvalo = await createServer({ port, staticDir, remoteAccess: false });
  const hasScreen = Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
  const beside = await startStandIns(Object.keys(STAND_INS) as StandInName[], { hasScreen, isLean: false });
  // Nobody could sign in by hand there.
  if (!hasScreen) await beside.signIn();
  // The stand-in for a model finds no more, and what it describes is to be ready.
  setSetting('readyMinKeywords', '10');
  addWorkspace(library);
  invalidateSourceRoots();
  addRoot(library);

  for (const [name, standIn] of Object.entries(beside.standIns)) {
    console.log(`  ${name.padEnd(14)}${'root' in standIn ? `files arrive in ${standIn.root}` : 'runs'}`);
  }
  console.log(
    `\nCorvalo: https://localhost:${corvalo.port}/ (its certificate is self-signed). Ctrl+C ends all.`,
  );
  return async () => {
    await beside.close();
    await corvalo.shutdown();
  };
}
