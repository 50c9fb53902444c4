/* What is left of a chunk after its submit: what may be deleted, what stays, what the run may forget. */
import { exactName } from './names';

interface Delivered {
  deliveredName: string;
}

/** Without those that were listed late, or never became ready: these have an id and a reason of their own. */
export function neverListed(report: {
  identified: readonly Delivered[];
  confirmed: ReadonlyMap<string, unknown>;
  notIngested: readonly string[];
  unmatched: readonly string[];
  shared: readonly string[];
}): string[] {
  const listed = new Set([...report.identified.map(({ deliveredName }) => deliveredName), ...report.shared]);
  const names = new Set([...report.notIngested, ...report.unmatched]);
  return [...names].filter((name) => !listed.has(name) && !report.confirmed.has(name));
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
