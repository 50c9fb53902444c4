/* The lists: batches with their counts, the contributions of one, and its reviews. */
import { setTimeout } from 'node:timers/promises';
import { json } from '../portal-replies';
import { contributionsOf, errorsOf, fieldsOf, isSubmittable } from './contributions';
import { BATCHES, ofBatch, PORTAL, type Route, type Routes, refuse, signedIn } from './session';
import { type Batch, type Contribution, type GettyState, type Place, SUBMISSION_TYPES } from './state';

const DAY = /^\d{4}-\d\d-\d\d$/;
const ASSET_TYPES = /^istock_(creative|editorial)_(still|video)$/;

function batchItem(state: GettyState, batch: Batch) {
  const all = contributionsOf(state, batch);
  const count = (...places: Place[]) =>
    all.filter(({ place, loadsInFlight }) => !loadsInFlight && places.includes(place)).length;
  return {
    id: batch.id,
    submission_name: batch.name,
    submission_type: batch.type,
    created_at: new Date(batch.createdAt).toISOString(),
    contributions_count: all.length,
    pending_contributions_count: count('pending'),
    reviewed_contributions_count: count('approved', 'rejected'),
    rejected_contributions_count: count('rejected'),
    revisable_contributions_count: count('revisable'),
    contributions_awaiting_review_count: count('review'),
    submitted_contributions_count: count('review', 'approved', 'rejected', 'revisable'),
    queued_contributions_count: all.filter(({ loadsInFlight }) => loadsInFlight).length,
    processed_contributions_count: count('approved'),
  };
}

export function rowOf(contribution: Contribution, batch: Batch, isNamed = true) {
  const { id, masterId, name, place, fields, keywords, file } = contribution;
  return {
    id,
    master_id: `${masterId}`,
    submission_batch_id: batch.id,
    file_name: isNamed ? name : null,
    status: place === 'approved' ? 'processed' : place,
    specific_type: SUBMISSION_TYPES[batch.type].specificType,
    thumbnail_url: file ? `${PORTAL}/thumbnails/${id}.jpg` : null,
    ...Object.fromEntries(fieldsOf(batch).map((field) => [field, fields[field] || null])),
    keywords,
    max_keyword_count: 50,
    submittable: isSubmittable(contribution, batch),
    errors: place === 'pending' ? errorsOf(contribution, batch) : {},
  };
}

/** A list of one batch, which may be played as slow or failing. */
function listOfBatch(
  rows: (batch: Batch, state: GettyState, query: Record<string, string>) => object[],
): Route {
  return ofBatch(async (batch, { query }, state) => {
    const { batchStatus, batchDelayMs } = state.plays;
    if (batchDelayMs[batch.id]) await setTimeout(batchDelayMs[batch.id], undefined, { ref: false });
    const status = batchStatus[batch.id];
    return status ? refuse('The batch cannot be read', status) : json(rows(batch, state, query));
  });
}

export const readRoutes: Routes = {
  [`GET ${BATCHES}`]: signedIn(({ query }, state) => {
    const { date_from: from = '', date_to: to = '' } = query;
    const [size, page] = [Number(query.page_size), Number(query.page)];
    if (!DAY.test(from) || !DAY.test(to) || !(size >= 1 && page >= 1)) return refuse('Invalid query', 400);
    const listed = state.batches.filter(({ isDeleted, createdAt }) => {
      const day = new Date(createdAt).toISOString().slice(0, 10);
      return !isDeleted && from <= day && day <= to;
    });
    if (query.sort_column === 'created_at' && query.sort_order === 'DESC') listed.reverse();
    const items = listed.slice((page - 1) * size, page * size).map((batch) => batchItem(state, batch));
    return json({ meta: { total_items: listed.length }, items });
  }),
  [`GET ${BATCHES}/*/contributions`]: listOfBatch((batch, state, query) => {
    const hasFlags = query.with_asset_view_data === 'true' && query.with_brief_notes === 'true';
    return contributionsOf(state, batch).map((contribution) => {
      const isFresh = contribution.namelessReads-- > 0;
      return rowOf(
        contribution,
        batch,
        !isFresh && (hasFlags || batch.type !== 'istock_creative_illustration'),
      );
    });
  }),
  // Newest first, so that a reader must sort them.
  'GET /api/review/v1/submission_batches/*/reviews': listOfBatch((batch, state) =>
    state.reviews
      .filter(({ batchId }) => batchId === batch.id)
      .reverse()
      .map(({ id, status, updatedAt, contributionId, reasons }) => {
        const titles = reasons.map((title) => ({ title }));
        return {
          id,
          status,
          updated_at: new Date(updatedAt).toISOString(),
          contribution_ids: [contributionId],
          review_rejection_reasons: status === 'rejected' ? titles : [],
          review_revision_reasons: status === 'revise' ? titles : [],
        };
      }),
  ),
  'GET /api/submission/v2/title_keyword_suggestions': signedIn(({ query }, state) => {
    const isKnown = state.contributions.some(({ id }) => `${id}` === query.contribution_id);
    if (!isKnown || !ASSET_TYPES.test(query.asset_type ?? '') || !query.title || !query.image_url)
      return refuse('Invalid query', 400);
    return json(state.suggestions.map((term, at) => ({ term, term_id: `${60_000 + at}` })));
  }),
};
