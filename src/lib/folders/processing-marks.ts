import { folderKey } from '../../../common/paths';

/*
 * The markers tell what is being worked on: the key of a folder and "/.ai" or "/.submission", or the key of a file
 * that an AI watch folder works on.
 */

interface ProcessingMarks {
  ai: boolean;
  submission: boolean;
}

const SUBMISSION_MARK = '/.submission';

/** What is going on at or below a folder. */
export function folderProcessingMarkers(folder: string, markers: ReadonlySet<string>): ProcessingMarks {
  const marks: ProcessingMarks = { ai: false, submission: false };
  if (markers.size === 0) return marks;
  const prefix = prefixOf(folder);
  for (const marker of markers) {
    if (!marker.startsWith(prefix)) continue;
    marks[marker.endsWith(SUBMISSION_MARK) ? 'submission' : 'ai'] = true;
    if (marks.ai && marks.submission) break;
  }
  return marks;
}

/** A closed folder carries the mark of what it hides; an open one leaves it to the rows below. */
export function isFolderSubmitting(
  folder: string,
  markers: ReadonlySet<string>,
  expandedFolders: ReadonlySet<string>,
): boolean {
  if (markers.size === 0) return false;
  if (markers.has(folderKey(folder) + SUBMISSION_MARK)) return true;
  return !expandedFolders.has(folder) && folderProcessingMarkers(folder, markers).submission;
}

/** What every path below the folder begins with. A whole drive ("E:\") brings its own separator. */
function prefixOf(folder: string): string {
  const key = folderKey(folder);
  return key.endsWith('/') ? key : `${key}/`;
}
