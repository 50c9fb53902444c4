import i18next from 'i18next';
import { useSyncExternalStore } from 'react';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { JobCoverage } from '../../../common/jobs/jobs';
import { AGENCY_LABEL_KEYS } from '../../lib/agencies/agency-names';
import type { JobPostResult } from '../../lib/jobs/jobs';
import { noteError, notify } from '../../lib/shell/toast';
import type { Translate } from '../../lib/text/i18n';
import { createStore } from '../../lib/view/store';

/* The wait for the server to take a submission, and what is left to say when it does not. */

interface BulkSubmitState {
  isOpen: boolean;
  agencies: readonly TrackedAgency[];
  /** Empty for a failure without words of its own. */
  errorBanner: string | null;
  timeoutBanner: boolean;
}

const BULK_PROGRESS_MIN_FILES = 50;
const BULK_SUBMIT_TIMEOUT_MS = 60_000;

const state = createStore<BulkSubmitState>({
  isOpen: false,
  agencies: [],
  errorBanner: null,
  timeoutBanner: false,
});
let newest = 0;
let timeout: ReturnType<typeof setTimeout> | undefined;

export const useBulkSubmitProgress = () => useSyncExternalStore(state.subscribe, state.get);
/** The submission goes on. */
export const hideModal = () => state.set({ isOpen: false });
export const dismissBanner = () => state.set({ errorBanner: null, timeoutBanner: false });

export const bulkSubmit = {
  /** To be given the request at once, or nobody would hear that it fails. Null when no job was made. */
  async submitWithProgress(
    agency: TrackedAgency,
    fileCount: number,
    post: Promise<JobPostResult>,
  ): Promise<JobPostResult | null> {
    const [result] = await bulkSubmit.submitMultiWithProgress([agency], fileCount, [post]);
    if (!result || !('jobId' in result)) return null;
    const text = result.coverage && describeSubmitCoverage(agency, result.coverage, i18next.t);
    if (text) notify.info(text, { duration: Number.POSITIVE_INFINITY });
    return result;
  },

  /** The same for several. The results stand in the order of `posts`. */
  async submitMultiWithProgress(
    agencies: readonly TrackedAgency[],
    fileCount: number,
    posts: readonly Promise<JobPostResult>[],
  ): Promise<JobPostResult[]> {
    const turn = ++newest;
    if (fileCount >= BULK_PROGRESS_MIN_FILES && !state.get().isOpen) {
      state.set({ isOpen: true, agencies });
      clearTimeout(timeout);
      timeout = setTimeout(() => {
        if (state.get().isOpen) state.set({ isOpen: false, timeoutBanner: true });
      }, BULK_SUBMIT_TIMEOUT_MS);
    }
    const results = await Promise.all(posts.map((post) => post.catch(failureOf)));
    if (turn === newest) {
      clearTimeout(timeout);
      hideModal();
    }
    // Also when a newer submission has begun: nothing else would tell that these files stay at home.
    const errors = results.flatMap((result) => ('jobId' in result ? [] : [result.error]));
    if (errors.length > 0) {
      noteError();
      state.set({ errorBanner: errors.find(Boolean) ?? '', timeoutBanner: false });
    }
    return results;
  },
};

/** What became of the files that were not simply added; empty when there are none. */
function describeSubmitCoverage(
  agency: TrackedAgency,
  { requested, queued, alreadyInFlight, scheduledSkipped }: JobCoverage,
  t: Translate,
): string {
  const say = (key: string, count: number) =>
    count > 0
      ? [t(`submission:coverage.${key}`, { count, requested, agency: t(AGENCY_LABEL_KEYS[agency]) })]
      : [];
  return [
    ...say(queued > 0 ? 'someInFlight' : 'allInFlight', alreadyInFlight),
    ...(alreadyInFlight > 0 ? say('otherAdded', queued) : []),
    ...say('scheduled', scheduledSkipped),
  ].join(' ');
}

/** The browser's words for an unreachable server (a TypeError) help nobody. */
function failureOf(error: unknown): JobPostResult {
  return { status: 0, error: error instanceof Error && !(error instanceof TypeError) ? error.message : null };
}
