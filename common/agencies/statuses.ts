import type { TrackedAgency } from './agencies';

/** How far a file has come at a tracked agency. */

/** The ranks in a file's `adobeStatus` and its like. Below them are 0 for none and 1 for new. */
export const UPLOADED_RANK = 2;
export const SUBMITTED_RANK = 3;

export function isSubmittedTo(
  file: Partial<Record<`${TrackedAgency}Status`, number>>,
  agency: TrackedAgency,
): boolean {
  return (file[`${agency}Status`] ?? 0) >= SUBMITTED_RANK;
}

export interface FileIdEntry {
  filePath: string;
  fileId: string;
}

export type ShownStatus = 'new' | 'uploaded' | 'submitted';

export interface FolderStatusImage {
  name: string;
  path: string;
  status: ShownStatus;
  msFileId: string | null;
}

/** The answer of GET /api/microstock/:agency/folder-status. No file is ever shown as stamped. */
export interface FolderStatusAnswer {
  images: FolderStatusImage[];
  counts: Record<ShownStatus | 'stamped', number>;
  total: number;
}

/** The answer of set-status; batch-set-submitted and batch-clear add `failed`. */
export interface StatusWriteAnswer {
  succeeded: number;
  failed?: number;
}

/** A file of an Adobe batch that an earlier version left unfinished. */
export interface QueueRow {
  id: number;
  batch_id: string;
  platform: string;
  folder: string;
  original_name: string;
  sanitized_name: string;
  title: string;
  keywords: string[];
  category: string;
  content_type: string;
  status: string;
  created_at: string;
  updated_at: string;
}

/** The answer of GET /api/microstock/queue, newest first. */
export interface QueueListAnswer {
  rows: QueueRow[];
  total: number;
}
