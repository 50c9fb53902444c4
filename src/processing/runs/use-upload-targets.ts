import { useMemo, useState } from 'react';
import type { EnrichedFile } from '../../../common/library/records';
import {
  commonParentFolder,
  type UploadTargetKey,
  uploadCountLabel,
  uploadTargetsFor,
} from '../../lib/agencies/upload-targets';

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
  if (asked && (running || asked.takenIn !== folder)) setAsked(null);

  return {
    targets,
    selectedCount,
    countLabel,
    mobileSuffix: targets.length > 0 ? ` ${countLabel}` : '',
    runFolder,
    spansFolders: selectedCount > 0 && runFolder === null,
    canUpload,
    confirm: asked?.snapshot ?? null,
    openConfirm() {
      if (!canUpload) return;
      const leftOutCount = (selectedCount || folderFiles.length) - targets.length;
      const names = targets.map(({ name }) => name);
      setAsked({ snapshot: { folder: runFolder, files: targets, names, leftOutCount }, takenIn: folder });
    },
    closeConfirm: () => setAsked(null),
  };
}
