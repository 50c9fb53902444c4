import type { WorkspaceListEntry } from '../../../common/library/records';
import type { AdvancedSearchListRequest, AdvancedSearchListResponse } from '../../../common/library/search';
import { sendRequest } from '../client/api';
import type { FolderFlagsMap } from '../folders/folder-flags';
import { getWorkspaceGroup } from '../folders/folder-types';
import { htmlErrorToText } from '../text/format';
import type { AdvancedSearchFilters } from '../view/search-options';
import { resolveScopeFolders } from '../view/search-scope';

export interface Library {
  workspaces: readonly WorkspaceListEntry[];
  folderFlags: FolderFlagsMap;
}

/** What the filters ask of the server. */
export function listRequestOf(
  filters: Readonly<AdvancedSearchFilters>,
  { workspaces, folderFlags }: Library,
): AdvancedSearchListRequest {
  const { folderScope, ...asked } = filters;
  const folderPaths = resolveScopeFolders(folderScope, filters.folder, (type) =>
    workspaces.map(({ path }) => path).filter((path) => getWorkspaceGroup(folderFlags[path]) === type),
  );
  return {
    ...asked,
    ...(folderPaths && { folderPaths }),
    includeSortKeys: true,
    includeMetadataStatus: true,
    // Else a hit that was never scrolled to would count as never submitted, and be sent again.
    includeSubmitEligibility: true,
  };
}

/** A refusal as an error that says what came back. */
export class ListRefusal extends Error {
  constructor(
    readonly status: number,
    statusText: string,
    readonly bodyText: string,
  ) {
    // HTTP/2 has no status texts.
    super([`${status} ${statusText || 'Error'}`, reasonIn(bodyText)].filter(Boolean).join(' — '));
  }
}

export async function requestHits(
  request: AdvancedSearchListRequest,
  signal: AbortSignal,
): Promise<AdvancedSearchListResponse> {
  const response = await sendRequest('/api/search/list', { method: 'POST', body: request, signal });
  if (response.ok) return response.json();
  throw new ListRefusal(response.status, response.statusText, await response.text());
}

/** The server's own refusals are records with a message; what stands between it and the page sends web pages. */
function reasonIn(bodyText: string): string {
  const message = /"message"\s*:\s*("(?:[^"\\]|\\.)*")/.exec(bodyText)?.[1];
  return message ? (JSON.parse(message) as string) : htmlErrorToText(bodyText);
}
