import { folderKey } from '../../../common/paths';
import { fileNameOf, isPathWithin, segmentsOf } from '../files/paths';
import type { AdvancedSearchFilters } from './search-options';

/** The folders to which the advanced search is limited, as the user added them. */
type SearchScope = readonly string[];

export type ScopeChange =
  | { status: 'duplicate'; scope: string[]; existingLeaf: string }
  | { status: 'covered'; scope: string[]; coveringLeaf: string }
  | { status: 'added'; scope: string[]; addedLeaf: string };

/** A folder that holds listed ones takes their place; one that is covered already is not added. */
export function addToSearchScope(scope: SearchScope, folder: string): ScopeChange {
  const key = folderKey(folder);
  const same = scope.find((listed) => folderKey(listed) === key);
  if (same !== undefined) return { status: 'duplicate', scope: [...scope], existingLeaf: fileNameOf(same) };

  const covering = scope.find((listed) => isPathWithin(folder, listed));
  if (covering !== undefined)
    return { status: 'covered', scope: [...scope], coveringLeaf: fileNameOf(covering) };

  const kept = scope.filter((listed) => !isPathWithin(listed, folder));
  return { status: 'added', scope: [...kept, folder], addedLeaf: fileNameOf(folder) };
}

/** The labels of the folders' chips. Folders of the same name show their parent too. */
export function disambiguateLeafNames(scope: SearchScope): string[] {
  const counts = new Map<string, number>();
  for (const folder of scope) {
    const key = fileNameOf(folder).toLowerCase();
    counts.set(key, (counts.get(key) ?? 0) + 1);
  }
  return scope.map((folder) => {
    const leaf = fileNameOf(folder);
    const parent = segmentsOf(folder).at(-2);
    if (counts.get(leaf.toLowerCase()) === 1 || parent === undefined) return leaf;
    const separator = folder.match(/[\\/]/)?.[0] ?? '/';
    return [leaf, parent, '..'].join(separator);
  });
}

/** The folders to send with a search; undefined searches the whole index. */
export function resolveScopeFolders(
  scope: SearchScope,
  folderFilter: string,
  foldersOfType: (contentType: string) => string[],
): string[] | undefined {
  if (scope.length > 0) return [...scope];
  const contentType = /^type:(.*)$/s.exec(folderFilter)?.[1];
  return contentType === undefined ? undefined : foldersOfType(contentType);
}

/** Only with an active filter does an empty query search at all. */
export function hasActiveSearchFilters(filters: Partial<AdvancedSearchFilters>): boolean {
  const { folder, folderScope, agency, status, scheduled, metaStatus, mediaType } = filters;
  return [folder, agency, status, scheduled, metaStatus, mediaType].some(Boolean) || !!folderScope?.length;
}
