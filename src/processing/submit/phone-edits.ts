import { comparedName, withoutPhoneEdit } from '../../../common/library/file-names';
import type { EnrichedFile } from '../../../common/library/records';

/** Without the zone, which one of two may lack. Midnight and noon stand for a mere date. */
const CAPTURE_SECOND = /^.*\d[ T](?!(?:00|12):00:00)\d\d:\d\d:\d\d/;

/** The photos of which a phone has made another one that is among the files, too. */
export function uneditedAmong<File extends Pick<EnrichedFile, 'name' | 'captureDate'>>(
  files: readonly File[],
): File[] {
  const shots = files.flatMap((file) => {
    const [second] = CAPTURE_SECOND.exec(file.captureDate ?? '') ?? [];
    const name = comparedName(file.name).replace(/-\d\d\.original$/, '');
    return second ? [{ file, second, name, earlierName: withoutPhoneEdit(name) }] : [];
  });
  const edited = shots.filter(({ name, earlierName }) => name !== earlierName);
  const unedited = new Set(edited.map(({ second, earlierName }) => `${second} ${earlierName}`));
  return shots.filter(({ second, name }) => unedited.has(`${second} ${name}`)).map(({ file }) => file);
}
