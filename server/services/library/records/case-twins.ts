import { readdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { rowForm } from '../../storage/stored-paths';

/**
 * The index ignores the case of A to Z. Where the disk does not, "Del.JPG" and "Del.jpg" are two photos that share all
 * that is stored: case twins. What happens to one of them must not take it from the other.
 */

/** Others that lie beside the old or the new path of what moves, under its name in another letter case. */
export interface CaseTwins {
  atOld?: boolean;
  atNew?: boolean;
}

/** Whether a file or folder lies beside the path whose name differs from its own in letter case only. */
export async function hasCaseTwin(path: string, apartFrom?: string): Promise<boolean> {
  const [folder, name] = [dirname(path), basename(path)];
  const form = rowForm(name);
  const names = await readdir(folder).catch(() => []);
  return names.some(
    (other) => other !== name && rowForm(other) === form && join(folder, other) !== apartFrom,
  );
}

export type CaseTwinTest = (path: string) => Promise<boolean>;

/** The same for many files: each folder is read once, and again only for names that it holds in two spellings. */
export function createCaseTwinTest(): CaseTwinTest {
  const doublesIn = new Map<string, Promise<ReadonlySet<string>>>();
  return async (path) => {
    const folder = dirname(path);
    const doubles = doublesIn.get(folder) ?? findDoubles(folder);
    doublesIn.set(folder, doubles);
    return (await doubles).has(rowForm(basename(path))) && hasCaseTwin(path);
  };
}

async function findDoubles(folder: string): Promise<ReadonlySet<string>> {
  const seen = new Set<string>();
  const doubles = new Set<string>();
  for (const name of await readdir(folder).catch(() => [])) {
    const form = rowForm(name);
    if (seen.has(form)) doubles.add(form);
    seen.add(form);
  }
  return doubles;
}
