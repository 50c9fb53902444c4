/** The folders from the one clicked first to the one clicked with Shift, both included, but none that is ignored. */
export function rangeSelectFolderGroups(
  anchor: string,
  target: string,
  groups: readonly { folder: string }[],
  ignored: ReadonlySet<string>,
): Set<string> {
  const folders = groups.map(({ folder }) => folder);
  const isOffered = (folder: string) => folders.includes(folder) && !ignored.has(folder);
  if (!isOffered(anchor)) return new Set(isOffered(target) ? [target] : []);
  if (!folders.includes(target)) return new Set([anchor]);
  const [from, to] = [folders.indexOf(anchor), folders.indexOf(target)].sort((a, b) => a - b);
  return new Set(folders.slice(from, to! + 1).filter(isOffered));
}
