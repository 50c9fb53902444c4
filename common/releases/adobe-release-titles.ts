/** What stands between two release titles in the `Releases` cell of Adobe's CSV: no space. */
const ADOBE_RELEASE_TITLE_SEPARATOR = ',';

/**
 * The first title that holds the separator and so cannot be written beside another one, or null. Such a
 * title alone is a legal selection.
 */
export function findCommaBearingTitle(titles: readonly unknown[]): string | null {
  return effectiveTitles(titles).find((title) => title.includes(ADOBE_RELEASE_TITLE_SEPARATOR)) ?? null;
}

/** The selected titles as one text; empty when they cannot be told apart again once joined. */
export function joinAdobeReleaseTitles(titles: readonly unknown[]): string {
  const effective = effectiveTitles(titles);
  if (effective.length > 1 && findCommaBearingTitle(effective) !== null) return '';
  return effective.join(ADOBE_RELEASE_TITLE_SEPARATOR);
}

function effectiveTitles(titles: readonly unknown[]): string[] {
  return titles
    .filter((title) => typeof title === 'string')
    .map((title) => title.trim())
    .filter((title) => title !== '');
}
