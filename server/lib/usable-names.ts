import { splitExtension } from '../../common/library/file-names';

/** Windows has devices of these names, and opens them in the place of a file, whatever its extension. */
const DEVICE = /^\s*(con|prn|aux|nul|conin\$|conout\$|(com|lpt)[1-9¹²³])\s*(\.|$)/i;

/**
 * What remains of a wished name once the characters are gone that some system forbids; empty when unusable. Many Windows
 * programs leave out dots and blanks at the end, and then find nothing under a name that has them.
 */
export function cleanName(name: string, platform = process.platform): string {
  const allowed = name.replace(/[<>:"/\\|?*]/g, '');
  const cleaned = platform === 'win32' ? allowed.replace(/[. ]+$/, '') : allowed;
  const isUnusable = /^\s*\.{0,2}\s*$/.test(cleaned) || (platform === 'win32' && DEVICE.test(cleaned));
  return isUnusable ? '' : cleaned;
}

/** What a file is called when nothing of its name remains. */
export const NO_NAME = 'unnamed';

/** The name for a file that comes from outside, perhaps from a system that allows more than Windows. */
export function receivedName(name: string, platform = process.platform): string {
  if (platform !== 'win32') return name;
  const extension = cleanName(splitExtension(name).extension, platform);
  const cleaned = cleanName(name, platform);
  return cleaned === '' || cleaned === extension ? NO_NAME + extension : cleaned;
}
