import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';

/* What the FTP and the SFTP stand-in have in common. */

export const LOGIN = { username: 'jane', password: 'open-sesame-42' };

/**
 * What becomes of one attempt to store a file.
 * - refuse: the file is not opened
 * - drop: the connection is lost after the first bytes
 * - hold: nothing more is taken after the first bytes, until `release()`
 * - drop-at-end: every byte arrives, then the connection is lost
 * - collect: as drop-at-end, and the agency has taken the file away
 */
export type StoreFault = 'refuse' | 'drop' | 'hold' | 'drop-at-end' | 'collect';

/** May be changed at any time. */
export interface FileServerFaults {
  refuseLogin?: boolean;
  /** By file name; each attempt uses up one. */
  store: Record<string, (StoreFault | undefined)[]>;
  /** A name that exists cannot be written, but can be deleted. */
  noOverwrite?: boolean;
  /** Folders that may not be listed. */
  unreadable?: string[];
}

interface JournalEntry {
  /** An FTP command or SFTP request; "held" when a hold begins, "stored" when a file is whole. Never a password. */
  verb: string;
  arg: string;
}

export function createFileServerState<Faults extends FileServerFaults>(faults: Faults) {
  const journal: JournalEntry[] = [];
  const held: (() => void)[] = [];
  return {
    /** The folder on this computer that is served as "/". */
    root: mkdtempSync(join(tmpdir(), 'corvalo-stand-in-')),
    login: { ...LOGIN },
    faults,
    journal,
    /** The arguments of all entries with this verb. */
    seen: (verb: string) => journal.filter((entry) => entry.verb === verb).map(({ arg }) => arg),
    nextFault: (path: string) => faults.store[basename(path)]?.shift(),
    hold(path: string, goOn: () => void) {
      journal.push({ verb: 'held', arg: path });
      held.push(goOn);
    },
    release() {
      for (const goOn of held.splice(0)) goOn();
    },
  };
}
