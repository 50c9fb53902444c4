import { useMemo, useState } from 'react';
import type { EnrichedFile } from '../../../common/library/records';
import {
  commonParentFolder,
  isUploadedTo,
  type UploadTargetKey,
  uploadCountLabel,
  uploadTargetsFor,
} from '../../lib/agencies/upload-targets';
import { useFileMoves } from '../../lib/files/metadata-news';

/** What the user has in front of them. */
export interface UploadInputs {
  /** None among the results of a search. */
  folder: string | null;
  selectedFiles: readonly EnrichedFile[];
  folderFiles: readonly EnrichedFile[];
}

/** What the user is asked about. It is what is sent, however the selection changes meanwhile. */
export interface UploadSnapshot {
  folder: string;
  files: readonly EnrichedFile[];
  names: string[];
  /** Chosen too, but at the target already. */
  leftOutCount: number;
}

export interface UploadTargets {
  targets: readonly EnrichedFile[];
  selectedCount: number;
  /** "(7/10)" of a selection, "(4)" of a folder. */
  countLabel: string;
  /** The same with a space before it; nothing without targets. */
  mobileSuffix: string;
  runFolder: string | null;
  spansFolders: boolean;
  canUpload: boolean;
  confirm: UploadSnapshot | null;
  openConfirm: () => void;
  closeConfirm: () => void;
}

/** Which files an upload to the target would send, from where, and the question that comes first. */
export function useUploadTargets(
  { folder, selectedFiles, folderFiles }: UploadInputs,
  target: UploadTargetKey,
  running: boolean,
): UploadTargets {
  const targets = useMemo(
    () => uploadTargetsFor(selectedFiles, folderFiles, target),
    [selectedFiles, folderFiles, target],
  );
  const selectedCount = selectedFiles.length;
  const runFolder = useMemo(
    () => (selectedFiles.length > 0 ? commonParentFolder(selectedFiles) : folder),
    [selectedFiles, folder],
  );
  const canUpload = runFolder !== null && targets.length > 0 && !running;
  const countLabel = uploadCountLabel(targets.length, selectedCount);

  const [asked, setAsked] = useState<{ snapshot: UploadSnapshot; takenIn: string | null } | null>(null);
  const confirm = useMemo(
    () => asked && withoutSent(asked.snapshot, [...folderFiles, ...selectedFiles], target),
    [asked, folderFiles, selectedFiles, target],
  );
  if (asked && (running || asked.takenIn !== folder || confirm?.names.length === 0)) setAsked(null);

  useFileMoves('files:came', asked?.snapshot.files, () => setAsked(null));

  return {
    targets,
    selectedCount,
    countLabel,
    mobileSuffix: targets.length > 0 ? ` ${countLabel}` : '',
    runFolder,
    spansFolders: selectedCount > 0 && runFolder === null,
    canUpload,
    confirm,
    openConfirm() {
      if (!canUpload) return;
      const leftOutCount = (selectedCount || folderFiles.length) - targets.length;
      const names = targets.map(({ name }) => name);
      setAsked({ snapshot: { folder: runFolder, files: targets, names, leftOutCount }, takenIn: folder });
    },
    closeConfirm: () => setAsked(null),
  };
}

/** While the question was open, another page may have sent some of its files. */
function withoutSent(
  snapshot: UploadSnapshot,
  known: readonly EnrichedFile[],
  target: UploadTargetKey,
): UploadSnapshot {
  const sent = new Set(known.filter((file) => isUploadedTo(file, target)).map(({ path }) => path));
  const files = snapshot.files.filter(({ path }) => !sent.has(path));
  const goneCount = snapshot.files.length - files.length;
  if (goneCount === 0) return snapshot;
  const names = files.map(({ name }) => name);
  return { ...snapshot, files, names, leftOutCount: snapshot.leftOutCount + goneCount };
}
