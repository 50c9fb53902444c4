import type { ImageMetadata } from '../../../../common/library/records';
import { getSetting } from '../../storage/settings';

/** The copyright and creator that the user has given in the settings; empty when none. */
type Credits = Record<'copyright' | 'creator', string>;

export function readDefaultCredits(): Credits {
  return {
    copyright: getSetting('defaultCopyright')?.trim() ?? '',
    creator: getSetting('defaultCreator')?.trim() ?? '',
  };
}

/** What an edit takes from the defaults: they come with a file's first title, and never replace the file's own. */
export function creditsToFill(
  stored: ImageMetadata,
  edited: ImageMetadata,
  defaults: Credits,
): Partial<Credits> {
  const isNew = !stored.title.trim() && edited.title.trim() !== '';
  const fill: Partial<Credits> = {};
  for (const field of ['copyright', 'creator'] as const) {
    if (!defaults[field] || edited[field]) continue;
    // An editor that read the record before it was filled sends the field empty with its next save.
    if (stored[field] ? stored[field] === defaults[field] : isNew) fill[field] = defaults[field];
  }
  return fill;
}
