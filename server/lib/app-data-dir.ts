import { existsSync, realpathSync, statSync } from 'node:fs';
import { join } from 'node:path';

const APP_DIR_NAME = 'corvalo';

/** What was found in each home folder: this folder is asked for so often that the disk is asked only once. */
const inHome = new Map<string, string>();

/**
 * The folder that holds everything Corvalo keeps for this user. Read from the environment at every call, and
 * importing nothing of ours, so that the logger and the desktop shell can use it before anything else runs.
 */
export function getAppDataDir(): string {
  const { APPDATA, HOME } = process.env;
  if (APPDATA || !HOME) return join(APPDATA || join(process.cwd(), '.data'), APP_DIR_NAME);
  const folder = inHome.get(HOME) ?? besideProgram(HOME);
  inHome.set(HOME, folder);
  return folder;
}

/**
 * Who clones the program in the home folder has it in the usual place, and may delete it at any time. The library then
 * lies beside it, and stays there when the program has gone.
 */
function besideProgram(home: string): string {
  const [usual, beside] = placesIn(home);
  if (isDatabase(databaseIn(usual))) return usual;
  return existsSync(join(usual, 'package.json')) || isDatabase(databaseIn(beside)) ? beside : usual;
}

function placesIn(home: string): [usual: string, beside: string] {
  const usual = join(home, APP_DIR_NAME);
  // Without a dot at its beginning: some browsers may not write to hidden folders.
  return [usual, `${usual}-library`];
}

const databaseIn = (folder: string) => join(folder, 'microstock.db');
/** Some programs leave an empty file when they look for one. */
const isDatabase = (file: string) => existsSync(file) && statSync(file).size > 0;

/** The libraries in the home folder, by their databases. Of two, only the user knows which one is theirs. */
export function findDatabases(): string[] {
  const { APPDATA, HOME } = process.env;
  if (APPDATA || !HOME) return [];
  const found = placesIn(HOME).map(databaseIn).filter(isDatabase);
  // One of the folders may be a link to the other, on a Mac in any letter case.
  return [...new Map(found.map((file) => [realpathSync.native(file), file])).values()];
}
