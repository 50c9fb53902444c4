import { rowForm } from '../../storage/stored-paths';

export interface AgencyStatusEntry {
  status: string;
  fileId?: string;
  /** UTC, "YYYY-MM-DD HH:MM:SS". */
  submittedAt?: string;
  /** Getty only. */
  batchId?: string;
}

/**
 * Statuses by their stored paths. It finds a path as the tables do, whatever the case of A to Z: a workspace that
 * is "d:\Photos" today and was "D:\Photos" must not look new, or its files would all be sent again.
 */
export class StatusMap extends Map<string, AgencyStatusEntry> {
  readonly #storedPaths = new Map<string, string>();

  constructor(entries: Iterable<readonly [string, AgencyStatusEntry]>) {
    super(entries);
    for (const path of this.keys()) this.#storedPaths.set(rowForm(path), path);
  }

  override get(path: string): AgencyStatusEntry | undefined {
    return super.get(this.#storedPaths.get(rowForm(path)) ?? path);
  }

  override has(path: string): boolean {
    return this.get(path) !== undefined;
  }
}
