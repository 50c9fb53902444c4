import { AGENCIES } from '../../../../common/agencies/agencies';

const ORIGIN = AGENCIES.shutterstock.website;

export const PORTAL_URLS = {
  portal: ORIGIN,
  dashboard: `${ORIGIN}/en/dashboard`,
  uploads: `${ORIGIN}/portfolio/not_submitted/photo`,
  uploadsVideo: `${ORIGIN}/portfolio/not_submitted/video`,
  pending: `${ORIGIN}/portfolio/pending/photo`,
  pendingVideo: `${ORIGIN}/portfolio/pending/video`,
  releases: `${ORIGIN}/releases`,
} as const;

export function notSubmittedUrl(isVideo: boolean): string {
  return isVideo ? PORTAL_URLS.uploadsVideo : PORTAL_URLS.uploads;
}
