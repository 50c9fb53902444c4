/* Which replies can be recorded, and under which name. */
import { tryParseJson } from './sanitize';
import type { ReplyKind } from './shape';

export type RecordedAgency = 'adobe' | 'shutterstock' | 'getty' | 'pond5';

interface StepRoute {
  /** With `endpoint` only a description of the step. */
  method: 'GET' | 'POST' | 'PAGE' | 'FTPS';
  endpoint?: string;
  kind: ReplyKind;
  class?: 'list' | 'submit-result' | 'refusal';
  /** For lists that end at their first short page: a trimmed page would read as the last. */
  wholePages?: true;
  /** The variants that the run may propose. */
  variants?: RegExp;
}

/** The page on which a run ends or changes its browser: it may show why the run failed. */
export const LAST_PAGE = 'last-page';

const PAGE_STRUCTURE: StepRoute = { method: 'PAGE', kind: 'html' };
const PAGE_TEXT: StepRoute = { method: 'PAGE', kind: 'text' };
const ADOBE_REFUSAL: StepRoute = {
  method: 'POST',
  endpoint: '/en/content/submit or /en/indexation/save',
  kind: 'json',
  class: 'refusal',
};
const list = (endpoint: string): StepRoute => ({ method: 'GET', endpoint, kind: 'json', class: 'list' });
const mediaPages = (endpoint: string): StepRoute => ({
  ...list(endpoint),
  wholePages: true,
  variants: /^(photo|video)$/,
});

const STEP_ROUTE: Record<RecordedAgency, Record<string, StepRoute>> = {
  adobe: {
    'uploads-list': list('/en/uploads'),
    'review-list': list('/en/uploads/review'),
    'submit-result': { method: 'POST', endpoint: '/en/content/submit', kind: 'json', class: 'submit-result' },
    'limit-refused': ADOBE_REFUSAL,
    'payment-refused': ADOBE_REFUSAL,
    'upload-suspended': PAGE_STRUCTURE,
    [LAST_PAGE]: PAGE_STRUCTURE,
  },
  shutterstock: {
    'ingested-list': mediaPages('/api/next/media/list'),
    'not-submitted-list': mediaPages('/_next/data/{build}/{locale}/portfolio/not_submitted/{type}.json'),
    'submit-outcome': { ...list('/api/next/media/review/list'), variants: /^(photo|video)-[a-z\d]+$/ },
    'ftps-login-refused': { method: 'FTPS', kind: 'ftp-error', class: 'refusal' },
    'submit-notification': PAGE_TEXT,
    'weekly-limit': PAGE_TEXT,
    [LAST_PAGE]: PAGE_STRUCTURE,
  },
  getty: {
    'upload-page': PAGE_STRUCTURE,
    'submit-page': PAGE_STRUCTURE,
    'submit-result': { ...PAGE_STRUCTURE, class: 'submit-result' },
    [LAST_PAGE]: PAGE_STRUCTURE,
  },
  pond5: {
    'apply-csv-dry-run': PAGE_TEXT,
    'apply-csv-result': PAGE_TEXT,
    [LAST_PAGE]: PAGE_STRUCTURE,
  },
};

const SIGN_IN_MARKERS: Record<RecordedAgency, string> = {
  adobe: 'auth.services.adobe.com',
  shutterstock: 'accounts.shutterstock',
  getty: '/sign-in',
  pond5: 'must be logged in',
};

export function routeOf(agency: RecordedAgency, step: string): StepRoute | undefined {
  return isStepOf(agency, step) ? STEP_ROUTE[agency][step] : undefined;
}

function isStepOf(agency: RecordedAgency, step: string): boolean {
  return Object.hasOwn(STEP_ROUTE, agency) && Object.hasOwn(STEP_ROUTE[agency], step);
}

export function keepsWholePage(agency: RecordedAgency, step: string): boolean {
  return routeOf(agency, step)?.wholePages ?? false;
}

function normalVariant(agency: RecordedAgency, step: string, variant?: string | null): string | null {
  return variant && routeOf(agency, step)?.variants?.test(variant) ? variant : null;
}

interface ReplyText {
  finalUrl?: string;
  text: string;
}

function isLoginWallReply(agency: RecordedAgency, step: string, { finalUrl, text }: ReplyText): boolean {
  const marker = SIGN_IN_MARKERS[agency];
  if (finalUrl?.includes(marker)) return true;
  if (routeOf(agency, step)?.kind !== 'json' || !text.includes(marker)) return false;
  // A proper answer may well name the sign-in site.
  return !(/^\s*[{[]/.test(text) && tryParseJson(text));
}

export function resolveVariant(
  reply: ReplyText & { agency: RecordedAgency; step: string; variant?: string | null; status: number | null },
): string | null {
  const { agency, step, status } = reply;
  const stepClass = routeOf(agency, step)?.class;
  if (stepClass === 'refusal') return null;
  if (isLoginWallReply(agency, step, reply)) return 'login-wall';
  if (stepClass && typeof status === 'number' && (status < 200 || status > 299)) return `http-${status}`;
  return normalVariant(agency, step, reply.variant);
}
