import { RE2JS } from 're2js';
import { normalizePath } from '../../../common/paths';
import {
  type AdvancedSearchListRequest,
  type AdvancedSearchListResponse,
  SEARCH_FIELDS,
  type SearchEnrichResponse,
  type SearchField,
  type SubmitEligibility,
} from '../../../common/search';
import { inTurns } from '../../lib/in-turns';
import { batchCheckMetadataStatus } from '../metadata/metadata-index';
import { enrichFileStatuses } from '../status-controller/file-status';
import { allOf, anyOf, type Condition } from './conditions';
import {
  batchGetFileMtimes,
  enrichFilePaths,
  type FolderFlagsMemo,
  isVideoName,
  resolveContentFlags,
  searchMediaType,
} from './enrichment';
import {
  buildAgencyConditions,
  buildFolderScope,
  buildMetaStatusClause,
  buildScheduleClause,
} from './filters';
import { buildFolderGroups } from './folder-groups';
import { scanIndex } from './index-scan';
import { parseBooleanQuery } from './query-language';
import { buildTermClause, FIELD_COLUMNS } from './text-match';

/**
 * Searches the whole index without a look at any disk. Both calls work in portions and let other requests in
 * between; when `signal` says that nobody waits any more, they end early with an answer of no meaning.
 */

/** The most paths that one call of `searchEnrich` should get: a record takes about a kilobyte. */
export const RESULT_ENRICHMENT_CAP = 50_000;

const SHORTEST_QUERY = 2;

/** All files that match, in no order, with the folders they lie in. */
export async function searchList(
  request: AdvancedSearchListRequest,
  signal?: AbortSignal,
): Promise<AdvancedSearchListResponse> {
  const query = request.query.trim();
  const hasQuery = query.length >= SHORTEST_QUERY;
  const fields = request.searchIn.length > 0 ? request.searchIn : SEARCH_FIELDS;
  const matchesPattern = hasQuery && request.regex ? compileQuery(query, fields, request) : MATCHES_ALL;
  if ((!hasQuery && !hasFilter(request)) || request.folderPaths?.length === 0 || !matchesPattern) {
    return nothingFound();
  }

  const conditions = buildFilters(request);
  if (hasQuery && !request.regex) conditions.push(buildSearchInClauses(query, fields, request));
  const columns = matchesPattern === MATCHES_ALL ? [] : fields.map((field) => FIELD_COLUMNS[field]);
  const rows = scanIndex<IndexRow>(
    [...new Set(['file_path', ...columns])],
    allOf(conditions),
    buildFolderScope(request),
  );
  const paths: string[] = [];
  for await (const portion of rows) {
    if (signal?.aborted) return nothingFound();
    for (const row of portion) {
      const path = row.file_path;
      if (!isSidecar(path) && isOfType(path, request.mediaType) && matchesPattern(row)) paths.push(path);
    }
  }
  if (paths.length === 0) return nothingFound();
  return {
    paths,
    folderGroups: buildFolderGroups(paths),
    total: paths.length,
    ...(await describeFiles(paths, request, signal)),
  };
}

/** The full records of some of the files found. */
export async function searchEnrich(
  paths: readonly string[],
  signal?: AbortSignal,
): Promise<SearchEnrichResponse> {
  const folderFlags: FolderFlagsMemo = new Map();
  const enriched: SearchEnrichResponse['enriched'] = [];
  const errors: NonNullable<SearchEnrichResponse['errors']> = [];
  for await (const slice of inTurns(paths)) {
    if (signal?.aborted) break;
    enriched.push(...enrichFilePaths(slice, folderFlags));
    const known = batchGetFileMtimes(slice);
    for (const path of slice) if (!known.has(path)) errors.push({ path, code: 'missing' });
  }
  return { enriched, ...(errors.length > 0 && { errors }) };
}

type IndexRow = { file_path: string } & Record<string, string>;
type RowTest = (row: IndexRow) => boolean;

const MATCHES_ALL: RowTest = () => true;

function nothingFound(): AdvancedSearchListResponse {
  return { paths: [], folderGroups: [], total: 0 };
}

function hasFilter(request: AdvancedSearchListRequest): boolean {
  const { folder, folderPaths, agency, status, scheduled, metaStatus, mediaType } = request;
  return Boolean(folder || folderPaths || agency || status || scheduled || metaStatus || mediaType);
}

function buildFilters(request: AdvancedSearchListRequest): Condition[] {
  const { agency, scheduled, metaStatus } = request;
  const conditions = buildAgencyConditions(request);
  if (metaStatus) conditions.push(buildMetaStatusClause(metaStatus));
  if (scheduled) conditions.push(buildScheduleClause(scheduled, agency));
  return conditions;
}

/** Each term of a group may match in a field of its own. A query of nothing but operators asks for nothing. */
function buildSearchInClauses(
  query: string,
  fields: readonly SearchField[],
  request: AdvancedSearchListRequest,
): Condition {
  const groups = parseBooleanQuery(query, false);
  if (groups.length === 0) return allOf([]);
  return anyOf(groups.map((terms) => allOf(terms.map((term) => buildTermClause(term, fields, request)))));
}

/** Nothing when one of the patterns is none. */
function compileQuery(
  query: string,
  fields: readonly SearchField[],
  { caseSensitive }: AdvancedSearchListRequest,
): RowTest | undefined {
  const flags = caseSensitive ? 0 : RE2JS.CASE_INSENSITIVE;
  const columns = fields.map((field) => FIELD_COLUMNS[field]);
  try {
    const patterns = parseBooleanQuery(query, true)
      .flat()
      .map((term) => RE2JS.compile(RE2JS.translateRegExp(term), flags));
    if (patterns.length === 0) return MATCHES_ALL;
    return (row) => patterns.every((pattern) => columns.some((name) => row[name] && pattern.test(row[name])));
  } catch {
    return undefined;
  }
}

/** What macOS leaves beside files on foreign drives. */
function isSidecar(path: string): boolean {
  return path.includes('/._') || path.includes('\\._') || path.startsWith('._');
}

function isOfType(path: string, mediaType: AdvancedSearchListRequest['mediaType']): boolean {
  return mediaType === null || (mediaType === 'video') === isVideoName(path);
}

type Description = Pick<AdvancedSearchListResponse, 'sortKeys' | 'metadataComplete' | 'submitEligibility'>;

/** The lists that were asked for, each with an entry for every path. */
async function describeFiles(
  paths: readonly string[],
  request: AdvancedSearchListRequest,
  signal?: AbortSignal,
): Promise<Description> {
  const description: Description = {
    ...(request.includeSortKeys && { sortKeys: [] }),
    ...(request.includeMetadataStatus && { metadataComplete: [] }),
    ...(request.includeSubmitEligibility && { submitEligibility: emptyEligibility() }),
  };
  const { sortKeys, metadataComplete, submitEligibility } = description;
  if (!sortKeys && !metadataComplete && !submitEligibility) return description;

  const folderFlags: FolderFlagsMemo = new Map();
  for await (const slice of inTurns(paths)) {
    if (signal?.aborted) break;
    if (sortKeys) {
      const mtimes = batchGetFileMtimes(slice);
      for (const path of slice) sortKeys.push(mtimes.get(path) ?? 0);
    }
    if (metadataComplete) {
      const readiness = batchCheckMetadataStatus(slice);
      for (const path of slice) metadataComplete.push(readiness.get(normalizePath(path)) ?? null);
    }
    if (submitEligibility) addEligibility(submitEligibility, slice, folderFlags);
  }
  return description;
}

function addEligibility(lists: SubmitEligibility, paths: readonly string[], folders: FolderFlagsMemo): void {
  const statuses = enrichFileStatuses(paths);
  const flags = resolveContentFlags(paths, folders);
  paths.forEach((path, index) => {
    const status = statuses.get(path)!;
    const { editorial, aiGenerated, illustration } = flags[index]!;
    lists.adobeStatus.push(status.adobeStatus);
    lists.shutterstockStatus.push(status.shutterstockStatus);
    lists.gettyStatus.push(status.gettyStatus);
    lists.adobeApproval.push(status.adobeApproval);
    lists.shutterstockApproval.push(status.shutterstockApproval);
    lists.gettyApproval.push(status.gettyApproval);
    lists.ssDataCatalogMediaType.push(status.ssDataCatalogMediaType ?? null);
    lists.editorial.push(editorial);
    lists.aiGenerated.push(aiGenerated);
    lists.illustration.push(illustration);
    lists.mediaType.push(searchMediaType(path));
    lists.scheduled.push(status.scheduled ?? null);
    lists.untrackedUploads.push(status.untrackedUploads ?? null);
    lists.ftpUploads.push(status.ftpUploads ?? null);
    lists.agencyDates.push(status.agencyDates ?? null);
  });
}

function emptyEligibility(): SubmitEligibility {
  return {
    adobeStatus: [],
    shutterstockStatus: [],
    gettyStatus: [],
    adobeApproval: [],
    shutterstockApproval: [],
    gettyApproval: [],
    ssDataCatalogMediaType: [],
    editorial: [],
    aiGenerated: [],
    illustration: [],
    mediaType: [],
    scheduled: [],
    untrackedUploads: [],
    ftpUploads: [],
    agencyDates: [],
  };
}
