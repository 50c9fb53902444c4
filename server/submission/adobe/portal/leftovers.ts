/* What is left of a chunk after its submit: what may be deleted, what stays, what the run may forget. */
import { exactName } from './names';

interface Delivered {
  deliveredName: string;
}

export function splitIdentified<File extends Delivered>(
  names: readonly string[],
  files: readonly File[],
): { identified: File[]; unidentified: string[] } {
  const byName = new Map(files.map((file) => [file.deliveredName, file]));
  return {
    identified: names.flatMap((name) => byName.get(name) ?? []),
    unidentified: names.filter((name) => !byName.has(name)),
  };
}

/** Without those that were listed late, or never became ready: these have an id and a reason of their own. */
export function neverListed(report: {
  identified: readonly Delivered[];
  confirmed: ReadonlyMap<string, unknown>;
  notIngested: readonly string[];
  unmatched: readonly string[];
}): string[] {
  const identified = new Set(report.identified.map(({ deliveredName }) => deliveredName));
  const names = new Set([...report.notIngested, ...report.unmatched]);
  return [...names].filter((name) => !identified.has(name) && !report.confirmed.has(name));
}

/** Of a batch that did not verify every identified file is cleared, ready or not. */
export function unverifiedClearSet<File>(report: { identified: readonly File[] }): File[] {
  return [...report.identified];
}

export function planSurplusDeletion<Copy extends { originalName: string; id: string | number }>(
  surplus: readonly Copy[],
  opts: { acceptedIds?: ReadonlySet<string>; cleanCheckedNames?: ReadonlySet<string> } = {},
): { toDelete: Copy[]; logOnly: string[] } {
  const clean = new Set([...(opts.cleanCheckedNames ?? [])].map(exactName));
  const isClean = ({ originalName }: Copy) => clean.has(exactName(originalName));
  const unaccepted = surplus.filter(({ id }) => !opts.acceptedIds?.has(String(id)));
  const left = unaccepted.filter((copy) => !isClean(copy)).map(({ originalName }) => originalName);
  return { toDelete: unaccepted.filter(isClean), logOnly: [...new Set(left)] };
}

/** The id bound to such a name may be another folder's file, so it is never deleted. */
export function leftOnAdobeLine(names: readonly string[]): string {
  return `Left on Adobe (their same-name check could not be made): ${names.join(', ')}`;
}
