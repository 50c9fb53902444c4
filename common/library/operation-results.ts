/* What the library's HTTP API answers to work on many files: moving, renaming, fixing videos, cleaning up. */

import type { SourceCheck } from './records';

/** What became of the files whose thumbnails were asked for together. */
export interface ThumbnailBatchResult {
  generated: number;
  cached: number;
  failed: number;
}

/** What the frame-rate fix would do with one video. */
export interface FpsFixPreviewRow {
  path: string;
  fileName: string;
  currentFps?: number;
  durationSecs?: number;
  action: 'fix' | 'skip' | 'excluded';
  /** With "fix". */
  target?: number;
  /** With "excluded". */
  reason?: 'locked' | 'probe_failed' | 'unsupported_codec' | 'needs_encoding';
  willRemoveAudio?: true;
}

export interface FpsFixResult {
  path: string;
  ok: boolean;
  /** With a success: whether the video's stored facts show the new rate. */
  refreshed?: boolean;
  /** With a failure. */
  error?: string;
}

/** Database rows of files that are gone, by the folder that is gone with them. */
export interface OrphanGroup {
  prefix: string;
  /** Files, not rows. */
  count: number;
  /** Rows of each table. */
  tables: Record<string, number>;
}

export interface OrphanScanResult {
  /** Rows that were deleted at once: their file only got an agency-safe name. */
  renameVictimsCleaned: number;
  groups: OrphanGroup[];
  /** Files that are gone from folders that are still there. */
  individualFiles: string[];
  individualCount: number;
  individualTables: Record<string, number>;
  /** Workspaces that cannot be reached now; nothing under them was looked at. */
  skippedRoots: SourceCheck[];
}

export interface OrphanPurgeResult {
  /** Rows of each table. */
  deleted: Record<string, number>;
  totalDeleted: number;
}

/** A file that an operation on several left out, and why. */
export interface FileError {
  file: string;
  error: string;
}

export interface FileMoveResult {
  /** The new paths. */
  moved: string[];
  errors: FileError[];
}

export interface FileCopyResult {
  /** The paths of the copies. */
  copied: string[];
  errors: FileError[];
}

export interface FileDeleteResult {
  deleted: string[];
  errors: FileError[];
}

export interface FileRename {
  oldPath: string;
  newPath: string;
}

export interface FileRenameResult {
  renamed: FileRename[];
  errors: { oldPath: string; error: string }[];
}

/** The answer of an upload and of an import from this computer. */
export interface FileImportResult {
  /** The new paths. */
  saved: string[];
  /** Names that the folder had already. */
  skipped: string[];
  errors: FileError[];
}

export interface MuteResult {
  /** The name without its folder. */
  file: string;
  ok: boolean;
  /** The video had no sound. */
  skipped?: true;
  /** With a failure. */
  error?: string;
}
