/*
 * Serves two POST routes under `/api/search`: one lists the files that match a search, the other
 * fills in details for paths the page already has. The list route turns what does not fit into a
 * neutral value and goes on, while the enrich route refuses wrong `paths` with 400. Both hand the
 * client's signal to the services and send their result through `answer`.
 */
import Router from '@koa/router';
import type { Context } from 'koa';
import { TRACKED_AGENCIES } from '../../../common/agencies/agencies';
import {
  type AdvancedSearchListRequest,
  SEARCH_FIELDS,
  type SearchField,
  SUBMISSION_FILTERS,
} from '../../../common/library/search';
import { clientSignal } from '../../lib/http/client-signal';
import { bodyOf } from '../../lib/http/request-body';
import { textListOf, textOf } from '../../lib/http/request-values';
import { jsonInTurns } from '../../lib/turns/in-turns';
import { meetFiles } from '../../services/library/watch/backfill';
import { RESULT_ENRICHMENT_CAP, searchEnrich, searchList } from '../../services/search/advanced-search';

export const advancedSearchRoutes = new Router({ prefix: '/api/search' });

// A search that nobody waits for any more, because the next one is under way, would only slow that one down.
advancedSearchRoutes.post('/list', async (ctx) => {
  await answer(ctx, await searchList(requestOf(bodyOf(ctx)), clientSignal(ctx)));
});

/** The page shows the English sentences of these refusals as they are. */
advancedSearchRoutes.post('/enrich', async (ctx) => {
  const { paths, toSubmit } = bodyOf(ctx);
  if (!Array.isArray(paths)) return refuse(ctx, 'paths must be an array of strings');
  const texts = textListOf(paths);
  if (!texts) return refuse(ctx, 'paths must contain only strings');
  // The cap itself still passes: with 50,000 allowed, 50,001 paths are the first to be refused.
  if (texts.length > RESULT_ENRICHMENT_CAP) {
    return refuse(ctx, `paths exceeds RESULT_ENRICHMENT_CAP (${RESULT_ENRICHMENT_CAP})`);
  }
  const signal = clientSignal(ctx);
  // Else nobody could tell which of them are copies, or lack texts.
  if (toSubmit === true) await meetFiles(texts, signal);
  await answer(ctx, await searchEnrich(texts, signal));
});

/** A value that does not fit counts as left out; nothing is refused. */
function requestOf(body: Record<string, unknown>): AdvancedSearchListRequest {
  // For `includeSubfolders`, `??` replaces only null and undefined, so null means true but 0 means
  // false. The other flags need a real `true`; the text 'true' leaves them off.
  return {
    query: textOf(body.query).trim(),
    folder: textOf(body.folder),
    folderPaths: textListOf(body.folderPaths),
    includeSubfolders: Boolean(body.includeSubfolders ?? true),
    agency: oneOf(TRACKED_AGENCIES, body.agency),
    status: oneOf(SUBMISSION_FILTERS, body.status),
    scheduled: oneOf(['scheduled', 'unscheduled'], body.scheduled),
    metaStatus: oneOf(['ready', 'incomplete'], body.metaStatus),
    mediaType: oneOf(['photo', 'video'], body.mediaType),
    searchIn: searchFieldsOf(body.searchIn),
    caseSensitive: body.caseSensitive === true,
    regex: body.regex === true,
    exactMatch: body.exactMatch === true,
    wholeWord: body.wholeWord === true,
    includeSortKeys: body.includeSortKeys === true,
    includeMetadataStatus: body.includeMetadataStatus === true,
    includeSubmitEligibility: body.includeSubmitEligibility === true,
  };
}

/**
 * Filtering the known fields, not the given ones, drops unknown names and duplicates and keeps a
 * fixed order. A bare string such as 'title' is no list and gives an empty one.
 */
function searchFieldsOf(value: unknown): SearchField[] {
  return Array.isArray(value) ? SEARCH_FIELDS.filter((field) => value.includes(field)) : [];
}

/**
 * Compares strictly, so 'Photo' does not fit 'photo' and gives null.
 */
function oneOf<const Choice extends string>(choices: readonly Choice[], value: unknown): Choice | null {
  return choices.find((choice) => choice === value) ?? null;
}

async function answer(ctx: Context, result: object): Promise<void> {
  // The body is already serialized here, so Koa could not tell by itself that it is JSON.
  ctx.type = 'application/json';
  ctx.body = await jsonInTurns(result);
}

function refuse(ctx: Context, error: string): void {
  ctx.status = 400;
  ctx.body = { error };
}
