import { readdir } from 'node:fs/promises';
import { extname, join } from 'node:path';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { FolderStatusAnswer, ShownStatus } from '../../../common/agencies/statuses';
import { statusRank, storeReadOf } from '../../services/status-controller';
import { SUPPORTED_EXTENSIONS } from '../../submission/core/pipeline-shared';

/** How far each image directly in the folder has come at the agency. */
export async function readFolderStatus(agency: TrackedAgency, folder: string): Promise<FolderStatusAnswer> {
  const files = (await readdir(folder, { withFileTypes: true }))
    .filter((entry) => !entry.isDirectory() && isImageName(entry.name))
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

function isImageName(name: string): boolean {
  return !name.startsWith('._') && SUPPORTED_EXTENSIONS.has(extname(name).toLowerCase());
}

function shownStatus(agency: TrackedAgency, stored: string | undefined): ShownStatus {
  if (agency === 'getty' && stored === 'failed') return 'new';
  const rank = statusRank(stored);
  if (rank === 3) return 'submitted';
  return rank === 2 ? 'uploaded' : 'new';
}
