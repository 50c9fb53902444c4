import { normalizePath } from '../paths';

/** An entry of a job or task is a full path, or a name in its folder. The rule is the same on every system. */
const ABSOLUTE_ENTRY = /^(?:[A-Za-z]:)?[\\/]/;

export function isAbsoluteEntry(entry: string): boolean {
  return ABSOLUTE_ENTRY.test(entry);
}

/** Two entries name the same file when their keys are equal. */
export function submitFileKey(folder: string, entry: string): string {
  return normalizePath(isAbsoluteEntry(entry) ? entry : `${folder}/${entry}`);
}
