import { connectInBrowser, listChecks, type PortalEntrance } from '../../checks/verdicts/in-browser';
import type { VerdictReaders } from '../../core/verdict-readers';
import { AdobeListThrottledError } from '../portal/session/list-pages';
import { handleAdobeLogin } from '../portal/session/login';
import { linkRejectedMappings } from './rejected-linker';
import { refreshAdobeGroup } from './status-refresh';
import { scrapeAdobeApproved, scrapeAdobeRejected } from './verdict-lists';

const entrance: PortalEntrance = {
  agency: 'adobe',
  signIn: handleAdobeLogin,
};

export const verdicts: VerdictReaders = {
  ...listChecks(entrance, { approved: scrapeAdobeApproved, rejected: scrapeAdobeRejected }),
  linkRejected: linkRejectedMappings,
  throttledPage: (error) => (error instanceof AdobeListThrottledError ? error.page : undefined),
  refresher: {
    extras: { notSubmitted: 0 },
    connect: connectInBrowser(entrance, (page) => (items) => refreshAdobeGroup(page, items)),
  },
};
