import { getDb, prepared } from '../storage/database';
import { getSetting, setSetting } from '../storage/settings';

const DONE_KEY = 'outdatedThumbnailsMarked';

/** Everything but JPEG and videos; the key of a larger picture ends with its size. */
const AFFECTED = /\.(png|webp|tiff?|bmp|cr2|cr3|nef|arw|dng|orf|rw2|raw)(::\d+)?$/i;

/**
 * The first release put transparent pictures on black, and gave BMP and raw files a placeholder. Once for a library,
 * this lets their thumbnails be made anew when they are next asked for. Until then they serve a drive that is away.
 */
export function markOutdatedThumbnails(): void {
  if (getSetting(DONE_KEY) === 'true') return;
  const keys = getDb().prepare<[], string>('SELECT source_path FROM thumbnails').pluck().all();
  getDb().transaction(() => {
    const mark = prepared('UPDATE thumbnails SET source_mtime = 0 WHERE source_path = ?');
    for (const key of keys) if (AFFECTED.test(key)) mark.run(key);
    setSetting(DONE_KEY, 'true');
  })();
}
