/* What became of submitted files: the review lists, the portfolio, the catalog and the answer for one file. */
import type { PortalVisit } from '../portal';
import { json, page } from '../portal-replies';
import { iso, listPage, nextData, pageOf, refuse, typedList, typeOf } from './requests';
import { type Routes, signedIn } from './session';
import { type Asset, type MediaType, type Place, portalNow, type ShutterstockState } from './state';

const LARGEST_REVIEW_PAGE = 500;
/** The portal says of no list how long it remembers. */
const RECENT_MS = 21 * 24 * 3600 * 1000;
const REVIEW_LISTS: Record<string, Place[]> = {
  pending: ['pending'],
  reviewed: ['approved', 'rejected', 'returned'],
  rejected: ['rejected'],
};

function newestIn({ assets }: ShutterstockState, type: MediaType, places: Place[]): Asset[] {
  return assets
    .filter((asset) => asset.type === type && places.includes(asset.place))
    .reverse()
    .sort((a, b) => b.updatedAt - a.updatedAt);
}

function asked({ plays }: ShutterstockState, query: PortalVisit['query']): PortalVisit['query'] {
  return plays.repeatsPage ? { ...query, page: '1' } : query;
}

const datesOf = (asset: Asset) => ({
  uploadedDate: iso(asset.uploadedAt)?.slice(0, 10),
  reviewDatetime: iso(asset.reviewedAt),
});

function reviewRow(asset: Asset) {
  return {
    // Neither of the first two is the media id.
    id: `${asset.type === 'photo' ? 'P' : 'V'}${asset.mediaId}`,
    uploadId: asset.id,
    mediaId: Number(asset.mediaId),
    originalFilename: asset.originalFilename,
    status: asset.place,
    reasons: asset.reasons.map((reason) => ({ reason })),
    ...datesOf(asset),
    updatedTime: iso(asset.updatedAt),
    verdictTime: iso(asset.reviewedAt)?.replace(/\.\d+/, ''),
  };
}

export const verdictRoutes: Routes = {
  'GET /api/next/media/review/list': typedList((type, query, state) => {
    const places = REVIEW_LISTS[query.status ?? ''];
    if (!places) return refuse('Unknown status');
    const since = portalNow(state) - RECENT_MS;
    const listed = newestIn(state, type, places).filter(
      ({ reviewListedAfter, reviewedAt = since }) => !reviewListedAfter && reviewedAt >= since,
    );
    if (query.status === 'pending') {
      for (const asset of state.assets) if (asset.reviewListedAfter) asset.reviewListedAfter--;
    }
    return listPage(listed.map(reviewRow), asked(state, query), LARGEST_REVIEW_PAGE);
  }),
  'GET /api/next/data-catalog': typedList((type, query, state) => {
    const since = query.addRecentlyReviewedDatelimit === 'false' ? 0 : portalNow(state) - RECENT_MS;
    const rows = newestIn(state, type, query.channel === 'DATA_MARKETPLACE' ? ['catalog'] : [])
      .filter(({ updatedAt }) => updatedAt >= since)
      .map(({ mediaId, originalFilename }) => ({
        id: mediaId,
        channel: 'data_marketplace',
        normalizedProps: { displayName: originalFilename },
      }));
    return listPage(rows, asked(state, query));
  }),
  'GET /api/next/media/*/*': signedIn(({ path }, { assets }) => {
    const [mediaType, id] = path.split('/').slice(-2);
    const asset = assets.find(({ type, mediaId }) => type === mediaType && mediaId === id);
    if (!asset) return refuse('Unknown media', 404);
    const status = asset.place === 'catalog' ? 'approved' : asset.place;
    const reviewDatetime = status === 'approved' ? iso(asset.reviewedAt) : undefined;
    return json({ data: { id, mediaType, status, reviewDatetime } });
  }),
  'GET /portfolio/published/*': signedIn(({ path, query }, state) => {
    const type = typeOf(path.split('/').at(-1));
    if (!type) return { status: 404 };
    const rows = newestIn(state, type, ['approved']).map((asset) => ({
      id: asset.mediaId,
      originalFilename: asset.originalFilename,
      ...datesOf(asset),
    }));
    const data = pageOf(query.sortOrder === 'newest' ? rows : rows.reverse(), asked(state, query).page);
    return page(`<h1>Published</h1><p>${rows.length} files</p>${nextData(state, { data: { data } })}`);
  }),
  'GET /portfolio/pending/*': signedIn(({ path }, state) => {
    const type = typeOf(path.split('/').at(-1));
    if (!type) return { status: 404 };
    return page(`<h1>Pending</h1><p>${newestIn(state, type, ['pending']).length} files</p>`);
  }),
};
