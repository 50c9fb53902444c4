import { RE2JS } from 're2js';
import { isMetadataReady } from '../../../common/library/metadata-text';
import {
  type AdvancedSearchListRequest,
  type AdvancedSearchListResponse,
  isTooShort,
  SEARCH_FIELDS,
  type SearchEnrichResponse,
  type SearchField,
} from '../../../common/library/search';
import { inTurns } from '../../lib/turns/in-turns';
import { type OwnFlags, toOwnFlags } from '../metadata/folder-flags';
import { type MetadataRow, parseKeywords } from '../metadata/metadata-row';
import { resolveReadyMinKeywords } from '../metadata/readiness';
import { isShown } from '../sources/workspaces';
import { allOf, anyOf, type Condition } from './conditions';
import { readSubmitEligibility } from './eligibility';
import { batchGetFileMtimes, enrichFilePaths, type FolderFlagsMemo, isVideoName } from './enrichment';
import {
  buildAgencyConditions,
  buildFolderScope,
  buildFolderTest,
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

/** All files that match, in no order, with the folders they lie in. */
export async function searchList(
  request: AdvancedSearchListRequest,
  signal?: AbortSignal,
): Promise<AdvancedSearchListResponse> {
  const query = request.query.trim();
  const hasQuery = !isTooShort(query);
  const fields = request.searchIn.length > 0 ? request.searchIn : SEARCH_FIELDS;
  const matchesPattern = hasQuery && request.regex ? compileQuery(query, fields, request) : MATCHES_ALL;
  if ((!hasQuery && !hasFilter(request)) || request.folderPaths?.length === 0 || !matchesPattern) {
    return nothingFound();
  }

  const conditions = buildFilters(request);
  if (hasQuery && !request.regex) conditions.push(buildSearchInClauses(query, fields, request));
  const columns = columnsFor(request, matchesPattern === MATCHES_ALL ? [] : fields);
  const paths: string[] = [];
  const sortKeys: number[] = [];
  const metadataComplete: boolean[] = [];
  const ownFlags: OwnFlags[] = [];
  const numbers: number[] = [];
  const minKeywords = resolveReadyMinKeywords();
  const isInFolders = buildFolderTest(request);
  for await (const rows of scanIndex<IndexRow>(columns, allOf(conditions), buildFolderScope(request))) {
    if (signal?.aborted) return nothingFound();
    for (const row of rows) {
      const path = row.file_path;
      if (!isInFolders(path)) continue;
      if (!isShown(path) || !isOfType(path, request.mediaType) || !matchesPattern(row)) continue;
      paths.push(path);
      if (request.includeSortKeys) sortKeys.push(row.file_mtime);
      if (request.includeMetadataStatus) metadataComplete.push(isReady(row, minKeywords));
      if (request.includeSubmitEligibility) {
        ownFlags.push(toOwnFlags(row));
        numbers.push(row.rowid);
      }
    }
  }
  if (paths.length === 0) return nothingFound();
  return {
    paths,
    folderGroups: buildFolderGroups(paths),
    total: paths.length,
    ...(request.includeSortKeys && { sortKeys }),
    ...(request.includeMetadataStatus && { metadataComplete }),
    ...(request.includeSubmitEligibility && {
      submitEligibility: await readSubmitEligibility(paths, ownFlags, signal),
      numbers,
    }),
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

/** Holds the columns that were asked for. */
type IndexRow = Pick<MetadataRow, 'file_path' | 'file_mtime' | TextColumn | FlagColumn> & { rowid: number };
type TextColumn = 'title' | 'description' | 'keywords';
type FlagColumn = 'editorial' | 'ai_generated' | 'illustration';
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

/** What the answer tells of a file is read together with its path: to look it up again would take far longer. */
function columnsFor(request: AdvancedSearchListRequest, patternFields: readonly SearchField[]): string[] {
  const columns: (keyof IndexRow)[] = ['file_path', ...patternFields.map((field) => FIELD_COLUMNS[field])];
  if (request.includeSortKeys) columns.push('file_mtime');
  if (request.includeMetadataStatus) columns.push('title', 'description', 'keywords');
  if (request.includeSubmitEligibility) columns.push('editorial', 'ai_generated', 'illustration', 'rowid');
  return [...new Set(columns)];
}

function isReady(row: IndexRow, minKeywords: number): boolean {
  return isMetadataReady({ ...row, keywords: parseKeywords(row.keywords) }, minKeywords);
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

function isOfType(path: string, mediaType: AdvancedSearchListRequest['mediaType']): boolean {
  return mediaType === null || (mediaType === 'video') === isVideoName(path);
}
