import { reportPortalRefusal } from '../../../../services/job-coordinator';
import type { MediaType } from '../../portal/media';

/** Names no agency: scheduled submissions show it as it is. */
function SHUTTER_LIMIT_CANCEL_MESSAGE(mediaType: MediaType): string {
  const kind = mediaType === 'photo' ? 'photos' : 'videos';
  return `The agency's submission limit for ${kind} was reached — this queued submit was not started. Send it again once the limit frees up.`;
}

export interface LimitReporter {
  note(mediaType: MediaType, dryRun: boolean): void;
}

/** Tells the coordinator once a run and media type, so that it cancels the queued submits which would fail too. */
export function createShutterLimitReporter(): LimitReporter {
  const reported = new Set<MediaType>();
  return {
    note(mediaType, dryRun) {
      if (dryRun || reported.has(mediaType)) return;
      reported.add(mediaType);
      const message = SHUTTER_LIMIT_CANCEL_MESSAGE(mediaType);
      reportPortalRefusal('shutterstock', { kind: 'limit', message, mediaType });
    },
  };
}
