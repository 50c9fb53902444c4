import type { Page } from 'puppeteer-core';
import { isVideoFile } from '../../../services/sources/scanner';
import { shutterStoreRead } from '../../../services/status-controller';
import {
  connectInBrowser,
  type ListReader,
  listChecks,
  type PortalEntrance,
} from '../../checks/verdicts/in-browser';
import { refreshStatus } from '../../checks/verdicts/status-refresh';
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

const scrapeShutterstockRejectedLists = forPhotosAndVideos(addIds, scrapeShutterstockRejected);

export const verdicts: VerdictReaders = {
  ...listChecks(entrance, {
    approved: scrapeShutterstockApprovedSources,
    async rejected(page, run) {
      await scrapeShutterstockRejectedLists(page, run);
      await askAboutUnlisted(page, run);
    },
  }),
  refresher: { extras: { throttled: false }, connect: connectInBrowser(entrance, beginShutterstockRefresh) },
};

/** For so long the rejected list tells a verdict. */
const DAYS_LISTED = 21;

/** Whoever checks less often would never learn the others. A failure here ends no more than this part. */
const askAboutUnlisted: ListReader = async (page, { signal, onPage }) => {
  const ask = beginShutterstockRefresh(page, signal);
  const refreshGroup: typeof ask = async (items) => {
    const group = await ask(items);
    // The portal may know nothing of what is older still, and submissions would wait for that at each check.
    const isInVain = group.counts.couldNotCheck === items.length;
    return isInVain ? { ...group, end: { error: 'no answer that tells a status' } } : group;
  };
  const { rejected, deleted } = await refreshStatus({
    agency: 'shutterstock',
    // In the browser of the check: a second one would destroy the profile.
    refresher: {
      extras: { throttled: false },
      connect: async () => ({ refreshGroup }),
    },
    items: shutterStoreRead
      .findUndecided(DAYS_LISTED)
      .map(({ id, path }) => ({ id, mediaType: isVideoFile(path) ? 'video' : 'photo' })),
    signal,
    isLocked: true,
  });
  if (rejected + deleted > 0) onPage({ page: 1, newCount: rejected + deleted });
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
