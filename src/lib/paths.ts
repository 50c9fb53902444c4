import { normalizePath } from '../../common/paths';

/*
 * Three comparison forms of a path, which are not interchangeable:
 * - the path key of common/paths: runs of separators merged, a trailing one kept;
 * - the trimmed key below, for include rules: runs kept, trailing separators gone;
 * - the slash-joined form below, for processing markers: only the separators and the letter case change.
 */

export function toNormalizedPathSet(paths: Iterable<string>): Set<string> {
  return new Set(Array.from(paths, normalizePath));
}

export function hasNormalizedPath(keys: ReadonlySet<string>, path: string): boolean {
  return keys.has(normalizePath(path));
}

/** What is left of a set of paths, each as it was stored. */
export function withoutNormalizedPaths(paths: ReadonlySet<string>, removed: Iterable<string>): Set<string> {
  const removedKeys = toNormalizedPathSet(removed);
  return new Set([...paths].filter((path) => !hasNormalizedPath(removedKeys, path)));
}

export function toPathKey(path: string): string {
  return slashJoined(path).replace(/\/+$/, '');
}

/**
 * Each rule is a folder and covers everything below it; one that begins with "!" excludes. The deepest rule
 * decides, and between two for the same folder the first.
 */
export function isPathIncluded(path: string, rules: readonly string[]): boolean {
  const key = toPathKey(path);
  let decidingLength = -1;
  let included = false;
  for (const rule of rules) {
    const excludes = rule.startsWith('!');
    const ruleKey = toPathKey(excludes ? rule.slice(1) : rule);
    const matches = key === ruleKey || key.startsWith(`${ruleKey}/`);
    if (!matches || ruleKey.length <= decidingLength) continue;
    decidingLength = ruleKey.length;
    included = !excludes;
  }
  return included;
}

export function isAtOrUnderFolder(path: string, folder: string | null | undefined): boolean {
  if (!folder) return false;
  const joined = slashJoined(path);
  return joined === slashJoined(folder) || joined.startsWith(prefixOf(folder));
}

export interface ProcessingMarks {
  ai: boolean;
  submission: boolean;
}

const SUBMISSION_MARK = '/.submission';

/**
 * What is going on at or below a folder. The markers are slash-joined paths: a folder or file and "/.ai" or
 * "/.submission", or the bare path of a file that an AI watch folder works on.
 */
export function folderProcessingMarkers(folder: string, markers: ReadonlySet<string>): ProcessingMarks {
  const marks: ProcessingMarks = { ai: false, submission: false };
  if (markers.size === 0) return marks;
  const prefix = prefixOf(folder);
  for (const marker of markers) {
    if (!marker.startsWith(prefix)) continue;
    marks[marker.endsWith(SUBMISSION_MARK) ? 'submission' : 'ai'] = true;
    if (marks.ai && marks.submission) break;
  }
  return marks;
}

/** A closed folder carries the mark of what it hides; an open one leaves it to the rows below. */
export function isFolderSubmitting(
  folder: string,
  markers: ReadonlySet<string>,
  expandedFolders: ReadonlySet<string>,
): boolean {
  if (markers.size === 0) return false;
  if (markers.has(slashJoined(folder) + SUBMISSION_MARK)) return true;
  return !expandedFolders.has(folder) && folderProcessingMarkers(folder, markers).submission;
}

/** The parent of a file or folder at the top of a drive keeps its separator: "E:" alone is another place. */
export function parentFolderOf(path: string): string {
  const parent = path.replace(/[\\/]+[^\\/]+[\\/]*$/, '');
  const isTop = parent !== path && /^([a-z]:)?$/i.test(parent);
  return isTop ? parent + path.charAt(parent.length) : parent;
}

function slashJoined(path: string): string {
  return path.replaceAll('\\', '/').toLowerCase();
}

/** What every path below the folder begins with. A whole drive ("E:\") brings its own separator. */
function prefixOf(folder: string): string {
  const joined = slashJoined(folder);
  return joined.endsWith('/') ? joined : `${joined}/`;
}
