/* A clean-up removes only cards that this chunk's own upload made and that the portal did not take. */
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import { sameNameKey } from '../../../core/same-name/same-name-guard';
import { groupByNameKey, idOf, type NamedRecord, type PortalMediaRecord, uploadTimeOf } from '../media';

/** The portal's clock is known only from a Date header, to the second. */
export const SHUTTER_KEEP_ONE_MARGIN_MS = 3000;

type Names = readonly string[];

export interface DuplicateOptions {
  /** Those for which the check before the upload could not be made. */
  uncheckedNames: Names;
  acceptedIds: ReadonlySet<string>;
  /** Those that may have landed twice. */
  sentAgain: ReadonlySet<string>;
  /** On our clock. */
  chunkUploadStartedAt?: number;
  serverOffsetMs: number | null;
  dryRun: boolean;
}

/** A file of this upload that has landed more than once. */
interface KeepOneCandidate {
  name: string;
  recordIds: string[];
}

interface DuplicateVerdict {
  keepOne: KeepOneCandidate[];
  keptOut: string[];
  /** By name, its one record. */
  inPlay: Map<string, string>;
  seen: string[];
  notSeen: string[];
  /** In play, though the card may be an earlier one. */
  unproven: string[];
}

export function chunkStartOnPortal({
  chunkUploadStartedAt: start,
  serverOffsetMs: offset,
}: Pick<DuplicateOptions, 'chunkUploadStartedAt' | 'serverOffsetMs'>): number | null {
  return start === undefined || offset === null ? null : start + offset;
}

export function classifyDuplicates(
  targets: Names,
  records: readonly PortalMediaRecord[],
  options: DuplicateOptions,
): DuplicateVerdict {
  const verdict: DuplicateVerdict = {
    keepOne: [],
    keptOut: [],
    inPlay: new Map(),
    seen: [],
    notSeen: [],
    unproven: [],
  };
  const byKey = groupByNameKey(records);
  const start = chunkStartOnPortal(options);
  for (const name of targets) {
    const listed = byKey.get(shutterstockNameKey(name)) ?? [];
    const own = listed.filter((record) => !options.acceptedIds.has(idOf(record)));
    const isUnchecked = options.uncheckedNames.includes(name);
    const lone = own.length === 1 ? own[0] : undefined;
    const age = lone && isUnchecked ? ageOf(lone, start) : 'ours';
    if (own.length === 0 || age === 'older') {
      verdict.notSeen.push(name);
      if (age === 'older') verdict.keptOut.push(name);
      continue;
    }
    verdict.seen.push(name);
    if (age === 'unproven') verdict.unproven.push(name);
    const mayReduce =
      options.sentAgain.has(name) && !options.dryRun && !isUnchecked && own.length === listed.length;
    if (lone) verdict.inPlay.set(name, idOf(lone));
    else if (mayReduce && keepOneAllowed(name, own, start))
      verdict.keepOne.push({ name, recordIds: own.map(idOf) });
    else verdict.keptOut.push(name);
  }
  return verdict;
}

/** The names that a card of the user's bears as well. Of two cards of a file that was sent once, nobody knows which. */
export function sharedNames(
  names: Names,
  records: readonly PortalMediaRecord[],
  { acceptedIds, sentAgain }: Pick<DuplicateOptions, 'acceptedIds' | 'sentAgain'>,
): string[] {
  const byKey = groupByNameKey(records.filter((record) => !acceptedIds.has(idOf(record))));
  return names.filter(
    (name) => !sentAgain.has(name) && (byKey.get(shutterstockNameKey(name)) ?? []).length > 1,
  );
}

export function without(names: Iterable<string>, ...others: Iterable<string>[]): string[] {
  const left = new Set(others.flatMap((other) => [...other]));
  return [...names].filter((name) => !left.has(name));
}

function ageOf(record: PortalMediaRecord, start: number | null): 'older' | 'ours' | 'unproven' {
  const uploadedAt = uploadTimeOf(record);
  if (start === null || uploadedAt === null) return 'unproven';
  if (uploadedAt < start - SHUTTER_KEEP_ONE_MARGIN_MS) return 'older';
  return uploadedAt >= start + SHUTTER_KEEP_ONE_MARGIN_MS ? 'ours' : 'unproven';
}

/** Only when all are provably this upload's. With the extension: a card that differs in it is another file. */
function keepOneAllowed(name: string, records: readonly NamedRecord[], start: number | null): boolean {
  return records.every(
    (record) => sameNameKey(record.originalFilename) === sameNameKey(name) && ageOf(record, start) === 'ours',
  );
}
