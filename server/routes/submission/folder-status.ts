import { join } from 'node:path';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import {
  type FolderStatusAnswer,
  type ShownStatus,
  SUBMITTED_RANK,
  UPLOADED_RANK,
} from '../../../common/agencies/statuses';
import { readUserEntries } from '../../services/sources/scanner';
import { statusRank, storeReadOf } from '../../services/status-controller';
import { hasExtension, SUPPORTED_EXTENSIONS } from '../../submission/core/pipeline-shared';

/** How far each image directly in the folder has come at the agency. */
export async function readFolderStatus(agency: TrackedAgency, folder: string): Promise<FolderStatusAnswer> {
  const files = (await readUserEntries(folder))
    .filter((entry) => !entry.isDirectory() && hasExtension(entry.name, SUPPORTED_EXTENSIONS))
    .map(({ name }) => ({ name, path: join(folder, name) }));
  const entries = storeReadOf(agency).getStatusForFiles(files.map((file) => file.path));
  const images = files.map((file) => {
    const entry = entries.get(file.path);
    return { ...file, status: shownStatus(agency, entry?.status), msFileId: entry?.fileId ?? null };
  });
  const counts = { new: 0, uploaded: 0, submitted: 0, stamped: 0 };
  for (const { status } of images) counts[status] += 1;
  return { images, counts, total: images.length };
}

function shownStatus(agency: TrackedAgency, stored: string | undefined): ShownStatus {
  if (agency === 'getty' && stored === 'failed') return 'new';
  const rank = statusRank(stored);
  if (rank === SUBMITTED_RANK) return 'submitted';
  return rank === UPLOADED_RANK ? 'uploaded' : 'new';
}
