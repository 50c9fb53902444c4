import { AGENCIES } from '../../../../common/agencies/agencies';

export const ESP_HOST = AGENCIES.getty.website;
const BATCHES_PATH = '/contribute/batches';
export const BATCHES_API = '/api/submission/v1/submission_batches';

export const PORTAL_URLS = { portal: ESP_HOST, batches: ESP_HOST + BATCHES_PATH } as const;

export const NO_UPLOAD_HOST_ERROR =
  "The address of Getty's upload bucket is not known: set the environment variable CVO_GETTY_UPLOAD_HOST.";

export function signInUrl(returnUrl = BATCHES_PATH): string {
  return `${ESP_HOST}/sign-in?returnUrl=${returnUrl}`;
}

export function batchUrl(batchId: string): string {
  return `${PORTAL_URLS.batches}/${batchId}`;
}

/** Empty at any other page. */
export function batchIdIn(url: string): string {
  return /batches\/(\d+)/.exec(url)?.[1] ?? '';
}

export function isSignInAddress(url: string): boolean {
  return url.includes('/sign-in');
}

/** A time-out leaves a blank page, and a broken line Chrome's own error page: neither is the portal. */
export function isSignedInAddress(url: string): boolean {
  return url.startsWith('http') && !isSignInAddress(url);
}

/** `status`: of a request, which is not sent to the sign-in page. */
export function assertNotSignedOut(url: string, status = 200): void {
  const isRefused = status === 401 || status === 403;
  if (!isRefused && !isSignInAddress(url)) return;
  const sign = isRefused ? `answered ${status}` : `sent us to its sign-in page (${url})`;
  throw new Error(
    `Getty signed us out — the portal ${sign}. Run this folder's submission again; Getty may open a window asking you to sign in.`,
  );
}

const uploadHost = () => process.env.CVO_GETTY_UPLOAD_HOST?.trim();
export const hasUploadHost = () => Boolean(uploadHost());

/** There is no default: nobody guesses a host that files are sent to. */
export function bucketOrigin(): string {
  const host = uploadHost();
  if (!host) throw new Error(NO_UPLOAD_HOST_ERROR);
  return `https://${host.replace(/^https?:\/\/|\/+$/g, '')}`;
}
