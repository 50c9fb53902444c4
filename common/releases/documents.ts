import type { ReleaseModel, ReleaseOrigin } from './models';

export type UnresolvedReason = 'stray-file' | 'no-model-record';

/** A file of the release library, as it lies on disk. */
export interface ReleaseDocument {
  /** From the library's root, with the platform's separator. Compare by path key. */
  relativePath: string;
  fileName: string;
  /** Empty for a file in the root. */
  folderName: string;
  /** Lower case, without the dot. */
  extension: string;
  /** The files of its further pages. */
  pageSiblings: string[];
  models: Pick<ReleaseModel, 'id' | 'fullLegalName' | 'folderName'>[];
  /** Null when no release records the file. */
  origin: ReleaseOrigin | null;
  unresolvedReason: UnresolvedReason | null;
  enabled: boolean;
}

export interface GettyReleaseEntry extends ReleaseDocument {
  selectable: boolean;
  /** Why Getty cannot take it, and what to do. Empty when it can. */
  reason: string;
}

/** GET /api/model-releases/documents */
export interface DocumentsAnswer {
  documents: GettyReleaseEntry[];
}

/** A model's folder has a new name. */
export interface FolderMove {
  from: string;
  to: string;
}

/** Whether both names mean one folder on the disks of Windows and macOS. */
export function isSameFolderName(a: string, b: string): boolean {
  return a.normalize().toLowerCase() === b.normalize().toLowerCase();
}

/** A file names its Getty releases by their path in the library, which begins with the model's folder. */
export function repointDocuments(chosen: readonly string[], { from, to }: FolderMove): string[] {
  return chosen.map((path) =>
    path.replace(/^[^\\/]+(?=[\\/])/, (folder) => (isSameFolderName(folder, from) ? to : folder)),
  );
}
