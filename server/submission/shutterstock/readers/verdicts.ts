import type { Page } from 'puppeteer-core';
import {
  connectInBrowser,
  type ListReader,
  listChecks,
  type PortalEntrance,
} from '../../checks/verdicts/in-browser';
import type { VerdictReaders } from '../../core/verdict-readers';
import { addLateIds } from '../late-ids';
import { restoreShutterstockCookies } from '../portal/session/cookies';
import { reviewLookOn } from '../review-look';
import { ensureShutterstockLoggedIn } from '../sign-in';
import { scrapeShutterstockDataCatalog } from './data-catalog';
import { beginShutterstockRefresh } from './status-refresh';
import {
  scrapeShutterstockApproved,
  scrapeShutterstockRejected,
  type VerdictListOptions,
} from './verdict-lists';

const entrance: PortalEntrance = {
  agency: 'shutterstock',
  restore: restoreShutterstockCookies,
  signIn: (session, flow) => ensureShutterstockLoggedIn(session, { flow }),
};

const addIds = async (page: Page, { mediaType = 'photo', signal }: VerdictListOptions) => {
  await addLateIds(mediaType, reviewLookOn(page, signal));
  return 0;
};

const scrapeShutterstockApprovedSources = forPhotosAndVideos(
  addIds,
  scrapeShutterstockApproved,
  scrapeShutterstockDataCatalog,
);

export const verdicts: VerdictReaders = {
  ...listChecks(entrance, {
    approved: scrapeShutterstockApprovedSources,
    rejected: forPhotosAndVideos(addIds, scrapeShutterstockRejected),
  }),
  refresher: { extras: { throttled: false }, connect: connectInBrowser(entrance, beginShutterstockRefresh) },
};

/** The portal keeps each of its lists once for each media type. */
function forPhotosAndVideos(
  ...sources: ((page: Page, options: VerdictListOptions) => Promise<number>)[]
): ListReader {
  return async (page, { startPage, endPage, signal, onPage }) => {
    for (const scrape of sources) {
      for (const mediaType of ['photo', 'video'] as const) {
        if (signal.aborted) return;
        await scrape(page, { startPage, maxPages: endPage, mediaType, signal, onProgress: onPage });
      }
    }
  };
}
