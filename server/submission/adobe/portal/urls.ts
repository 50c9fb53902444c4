import { AGENCIES } from '../../../../common/agencies/agencies';

const ORIGIN = AGENCIES.adobe.website;

export const PORTAL_URLS = {
  portal: ORIGIN,
  uploads: `${ORIGIN}/en/uploads`,
  review: `${ORIGIN}/en/uploads/review`,
  rejected: `${ORIGIN}/en/uploads/rejected`,
  releases: `${ORIGIN}/en/uploads/releases`,
  portfolio: `${ORIGIN}/en/portfolio`,
} as const;

/** On the uploads page in any state. The portal's analytics never let its network go quiet, so we wait for these. */
export const ADOBE_PAGE_SHELL_SELECTOR = '[data-t="submit-moderation-button"]';
export const ADOBE_TILE_PRESENCE_SELECTOR = '.upload-tile [role="option"]';
