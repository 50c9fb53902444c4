/** How far a file has come at a tracked agency. */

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
