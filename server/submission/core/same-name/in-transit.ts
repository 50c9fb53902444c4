/*
 * Files that have left for an agency and that no run has seen there yet. The agencies list a file only minutes after
 * it came, so a run that began meanwhile would send it again. The notes outlast the program for that reason.
 */
import { basename, dirname } from 'node:path';
import type { UntrackedAgency } from '../../../../common/agencies/agencies';
import { pathKey } from '../../../lib/path-key';
import { countAsKnown } from '../../../services/status-controller/replaced-files';
import { recordProvenUploads } from '../../../services/status-controller/upload-records';
import { listFileNotes, noteOfFiles } from '../../../services/storage/file-notes';
import { isPlaceOfDeleted, placeNow } from '../../../services/storage/moved-files';
import { forgetUnfinished } from '../../../services/storage/unfinished-work';

export interface Transit {
  /** As the agency got it. The file may have another by now. */
  name: string;
  absPath: string;
  /** Not known everywhere. */
  leftAt?: number;
  /** From then on nothing of it is to be expected any more. */
  dueAt: number;
  /** Nobody has seen its transfer end. */
  isDoubtful?: boolean;
  /** The user was asked to look for it. */
  isTold?: boolean;
  /** When it left. Every edit of its texts changes the file's own. */
  size?: number;
}

const KIND = 'in-transit';
const KEPT_OVERDUE_MS = 24 * 3_600_000;
/** Where the user may have submitted it by hand, and come back after weeks. */
const KEPT_LONG_MS = 90 * 24 * 3_600_000;

/** `key` is what the agency tells names apart by. */
export function noteTransit(agency: string, key: string, transit: Transit): void {
  noteOfFiles(KIND, `${agency}:${key}`, transit, agency);
  if (hasLeftWhole(transit)) countAsKnown([placeNow(agency, transit.absPath)]);
}

export function forgetTransit(agency: string, key: string): void {
  forgetUnfinished(KIND, `${agency}:${key}`);
}

/** The last file that was sent under each key. */
export function transitsTo(agency: string): Map<string, Transit> {
  const transits = new Map<string, Transit>();
  for (const { id, note: transit } of listFileNotes<Transit>(KIND)) {
    if (!id.startsWith(`${agency}:`)) continue;
    const keptMs = transit.leftAt ? KEPT_LONG_MS : KEPT_OVERDUE_MS;
    if (Date.now() - transit.dueAt > keptMs) forgetUnfinished(KIND, id);
    else transits.set(id.slice(agency.length + 1), transit);
  }
  return transits;
}

/** Finds the transit of a very file, under whichever name it left. */
export function transitFinder(transits: ReadonlyMap<string, Transit>): (path: string) => Transit | undefined {
  const byPath = new Map([...transits.values()].map((transit) => [pathKey(transit.absPath), transit]));
  return (path) => byPath.get(pathKey(path));
}

/**
 * When such a file is overdue and not listed, the user may have submitted it there, or the agency has lost it. Only the
 * user can tell, so it counts as uploaded.
 */
export function hasLeftWhole({ leftAt, isDoubtful }: Transit): boolean {
  return leftAt !== undefined && !isDoubtful;
}

/** To be called before another file is sent under its name, and takes its note. */
export function keepAsUploaded(agency: UntrackedAgency, transit: Transit | undefined): void {
  if (!transit || !hasLeftWhole(transit) || isPlaceOfDeleted(transit.absPath)) return;
  const { absPath, name } = transit;
  recordProvenUploads(agency, dirname(absPath), [basename(absPath)], [name]);
}

export function isOverdue({ dueAt }: Transit): boolean {
  return Date.now() >= dueAt;
}
