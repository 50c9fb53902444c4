/*
 * The vendor's addresses are settings of the build. An empty one means that there is none, and the screens
 * leave out what would lead there.
 */
const env: Record<string, string | undefined> = import.meta.env;

export const HOMEPAGE_URL = env.VITE_HOMEPAGE_URL ?? '';
export const PRODUCT_DOMAIN = withoutScheme(HOMEPAGE_URL).replace(/\/.*$/s, '');

export const SUPPORT_EMAIL = env.VITE_SUPPORT_EMAIL ?? '';
export const SUPPORT_MAILTO = SUPPORT_EMAIL && `mailto:${SUPPORT_EMAIL}`;

/** The page about the downloads, and the host that holds the installers. */
export const DOWNLOAD_PAGE_URL = env.VITE_DOWNLOAD_PAGE_URL ?? '';
export const DOWNLOAD_HOST = (env.VITE_DOWNLOAD_HOST ?? '').replace(/\/+$/, '');

/** Under it lie the names that users claim for reaching their own computer. */
export const DDNS_PARENT_DOMAIN = env.VITE_DDNS_PARENT_DOMAIN ?? '';

/** A new mail to the support, to be finished by the user. */
export function supportMailtoLink({ subject, body }: { subject: string; body: string }): string {
  return `${SUPPORT_MAILTO}?subject=${mailText(subject)}&body=${mailText(body)}`;
}

export function withoutScheme(url: string): string {
  return url.replace(/^[a-z]+:\/\//i, '').replace(/\/$/, '');
}

function mailText(text: string): string {
  return encodeURIComponent(text.replace(/\r?\n/g, '\r\n'));
}
