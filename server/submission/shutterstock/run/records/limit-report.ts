import { reportPortalRefusal } from '../../../../services/job-coordinator';
import type { MediaType } from '../../portal/media';

export const LIMIT_ADVICE =
  "Shutterstock's submission limit is reached, so some files were not submitted. Once there is room again, press Re-Submit in the history.";

/** Lets the coordinator cancel the queued submits that would fail, too. */
export function reportLimit(mediaType: MediaType): void {
  const kind = mediaType === 'photo' ? 'photos' : 'videos';
  // Names no agency: scheduled submissions show it as it is.
  const message = `The agency's submission limit for ${kind} was reached — this queued submit was not started. Send it again once the limit frees up.`;
  reportPortalRefusal('shutterstock', { kind: 'limit', message, mediaType });
}
