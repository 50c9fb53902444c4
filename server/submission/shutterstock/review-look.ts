import type { Page } from 'puppeteer-core';
import { storeReadOf } from '../../services/status-controller';
import type { MediaType } from './portal/media';
import { makePageRead, resolveSubmitOutcome, type SubmitOutcome } from './portal/submit/outcome-fetch';

/** For two minutes, as long as the portal may go on listing a file as not submitted that it has accepted. */
const MOST_LOOKS = 13;

/** Looks at the review lists: once, or again for two minutes for names that are `awaited` there. */
export type ReviewLook = (
  mediaType: MediaType,
  targets: readonly string[],
  /** By the portal's clock. */
  since: string,
  awaited?: readonly string[],
) => Promise<SubmitOutcome>;

export function reviewLookOn(page: Page, signal?: AbortSignal): ReviewLook {
  return (mediaType, targets, batchStartedAt, awaited = []) =>
    resolveSubmitOutcome({
      mediaType,
      targets,
      acceptedTargets: awaited,
      batchStartedAt,
      maxPolls: MOST_LOOKS,
      read: makePageRead(page),
      isStoredId: isStoredMediaId,
      signal,
    });
}

export function isStoredMediaId(mediaId: string): boolean {
  return storeReadOf('shutterstock').findByFileId(mediaId) !== null;
}
