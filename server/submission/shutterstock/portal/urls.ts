import { AGENCIES } from '../../../../common/agencies/agencies';

const ORIGIN = AGENCIES.shutterstock.website;

export const PORTAL_URLS = {
  portal: ORIGIN,
  releases: `${ORIGIN}/releases`,
} as const;
