/*
 * The rows follow the disk, so an empty folder says "every document was deleted". A folder that was moved, or is
 * not yet restored, must therefore never be made anew: its rows are the only record of who signed which terms.
 */
import { existsSync, mkdirSync, readdirSync, renameSync, rmdirSync, statSync } from 'node:fs';
import { isSameFolderName } from '../../../common/releases/documents';
import type { ModelRelease, ReleaseModel } from '../../../common/releases/models';
import { deriveFolderName, getModelFolder, getReleasesRoot, resolveReleasePath } from './model-release-paths';
import {
  countReleaseDocuments,
  listReleasesForModel,
  reconcileReleasesForModel,
} from './model-release-records';

type FolderOwner = Pick<ReleaseModel, 'id' | 'folderName'>;

/** The folder that recorded documents should lie in and that is not there: the library's, or the model's own. */
export function findAbsentFolder({ id, folderName }: FolderOwner): string | undefined {
  const [root, folder] = [getReleasesRoot(), getModelFolder(folderName)];
  if (!existsSync(root) && countReleaseDocuments() > 0) return root;
  return !existsSync(folder) && listReleasesForModel(id).length > 0 ? folder : undefined;
}

/** Makes the model's folder, unless it is only away. */
export function ensureModelFolder(model: FolderOwner): string {
  const folder = getModelFolder(model.folderName);
  if (!findAbsentFolder(model)) mkdirSync(folder, { recursive: true });
  return folder;
}

/** The model's releases, less those whose document was taken out of a folder that is there. */
export function reconcileWithDisk({ id, folderName }: FolderOwner): ModelRelease[] {
  const hasFolder = existsSync(getModelFolder(folderName));
  return reconcileReleasesForModel(
    id,
    ({ fileName }) => !hasFolder || !isGone(resolveReleasePath(folderName, fileName)),
  );
}

interface FolderPlan {
  folderName: string;
  /** Makes the disk agree. */
  carryOut(): void;
}

/**
 * The folder for a model of this name. One that a deleted model left behind is taken over with its documents,
 * unless the model brings files of its own.
 */
export function planFolder(
  fullLegalName: string,
  heldByOthers: readonly string[],
  current?: string,
): FolderPlan {
  const own = current === undefined ? undefined : getModelFolder(current);
  const bringsFiles = own !== undefined && !isEmpty(own);
  const others = namesIn(getReleasesRoot()).filter((name) => name !== current);
  const leftBehind = (candidate: string) =>
    others.includes(candidate) ? candidate : others.find((name) => isSameFolderName(name, candidate));

  const wanted = deriveFolderName(fullLegalName, (candidate) => {
    if (candidate === current) return false;
    if (heldByOthers.some((name) => isSameFolderName(name, candidate))) return true;
    const left = leftBehind(candidate);
    return left !== undefined && bringsFiles && !isEmpty(getModelFolder(left));
  });
  const left = leftBehind(wanted);
  if (wanted === current) return { folderName: wanted, carryOut() {} };

  const takesOver = left !== undefined && !bringsFiles;
  return {
    folderName: takesOver ? left : wanted,
    carryOut() {
      if (own === undefined || !existsSync(own)) return;
      if (takesOver) return rmdirSync(own);
      if (left !== undefined) rmdirSync(getModelFolder(left));
      renameSync(own, getModelFolder(wanted));
    },
  };
}

/** A file that may not be looked at is still there. */
function isGone(path: string): boolean {
  try {
    return statSync(path, { throwIfNoEntry: false }) === undefined;
  } catch {
    return false;
  }
}

function isEmpty(folder: string): boolean {
  try {
    return readdirSync(folder).length === 0;
  } catch {
    return isGone(folder);
  }
}

function namesIn(folder: string): string[] {
  return existsSync(folder) ? readdirSync(folder) : [];
}
