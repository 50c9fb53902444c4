/*
 * Transfers whose last reply nobody has seen. Dreamstime takes such a file off its server like any other and tells
 * nobody, so a later run would find no trace of it and send it again.
 */
import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';
import { pathKey } from '../../lib/path-key';
import { placeNow } from '../../services/storage/moved-files';
import { forgetTransit, noteTransit, type Transit, transitsTo } from '../core/same-name/in-transit';

const AGENCY = 'dreamstime';

/** No wait settles the doubt: only the user can look into Uploads, and may come back after weeks. */
const KEPT_MS = 90 * 24 * 3_600_000;

export type OpenTransfers = ReturnType<typeof openTransfersFrom>;

/** By the names under which the run knows the folder's files. */
export function openTransfersFrom(folder: string, names: Iterable<string>) {
  const byPath = new Map([...transitsTo(AGENCY)].map((entry) => [pathKey(entry[1].absPath), entry]));
  const open = new Map<string, [key: string, transit: Transit]>();
  for (const name of names) {
    const entry = byPath.get(pathKey(placeNow(AGENCY, resolve(folder, name))));
    if (entry) open.set(name, entry);
  }

  return {
    of: (name: string): Transit | undefined => open.get(name)?.[1],
    /** Before the first byte. */
    begin(name: string, size?: number) {
      const key = open.get(name)?.[0] ?? randomUUID();
      const transit = { name, absPath: resolve(folder, name), size, dueAt: Date.now() + KEPT_MS };
      noteTransit(AGENCY, key, transit);
      open.set(name, [key, transit]);
    },
    close(name: string) {
      const [key] = open.get(name) ?? [];
      if (key) forgetTransit(AGENCY, key);
      open.delete(name);
    },
  };
}

export function forgetTransfers(folder: string, names: readonly string[]): void {
  const transfers = openTransfersFrom(folder, names);
  for (const name of names) transfers.close(name);
}

export function mayHaveArrivedText(name: string, sentAs: string): string {
  const as = sentAs === name ? '' : ` as ${sentAs}`;
  return `may have reached Dreamstime${as} just as an earlier upload broke off — look in Uploads there: mark it as uploaded if it is whole, else send it again`;
}
