import { useQueryClient } from '@tanstack/react-query';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import type { FileNumbers } from '../../../common/library/file-numbers';
import type {
  FileDeleteResult,
  FileError,
  FileRenameResult,
  FpsFixPreviewRow,
  FpsFixResult,
  MuteResult,
} from '../../../common/library/operation-results';
import { describeServerError, fetchJson } from '../client/api';
import { getClientLogger } from '../client/client-log';
import { flushPendingSettingWrites } from '../client/pending-writes';
import type { Translate } from '../text/i18n';
import { asFileWork } from './file-work';
import { invalidateFolderContentsOf } from './files';
import { type ChosenFile, leftFileIn, numbersAmong, numbersOf } from './numbers';
import { fileNameOf } from './paths';

export interface FileRenameRequest {
  oldPath: string;
  /** With its extension, without a folder. */
  newName: string;
}

export interface FpsFixItem {
  path: string;
  target: number;
}

export interface RenameOutcome {
  /** The old paths of the files that have their new names. */
  renamed: string[];
  errors: FileError[];
}

export interface FileOperations {
  /** `numbers` are those of all files that were chosen for it. */
  renameFiles: (renames: readonly FileRenameRequest[], numbers?: FileNumbers) => Promise<RenameOutcome>;
  deleteFiles: (files: readonly ChosenFile[]) => Promise<FileDeleteResult>;
  muteVideos: (files: readonly ChosenFile[], replaceOriginal: boolean) => Promise<MuteResult[]>;
  previewFpsFix: (paths: readonly string[]) => Promise<FpsFixPreviewRow[]>;
  fixVideoFps: (
    items: readonly FpsFixItem[],
    replaceOriginal: boolean,
    numbers?: FileNumbers,
  ) => Promise<FpsFixResult[]>;
}

/** What the server does with files on disk. Nothing here throws: each file's failure is in the answer. */
export function useFileOperations(): FileOperations {
  const queryClient = useQueryClient();
  const { t } = useTranslation();
  return useMemo(
    () => createFileOperations((paths) => invalidateFolderContentsOf(queryClient, paths), t),
    [queryClient, t],
  );
}

function createFileOperations(
  refreshFoldersOf: (paths: readonly string[]) => void,
  t: Translate,
): FileOperations {
  const post = async <Body>(path: string, body: object): Promise<Body | Failure> => {
    try {
      return await fetchJson<Body>(path, { method: 'POST', body });
    } catch (error) {
      return new Failure(describeServerError(error, t), leftFileIn(error));
    }
  };

  return {
    async renameFiles(renames, chosen) {
      // What was typed for the files is stored under their old paths.
      await flushPendingSettingWrites();
      const paths = renames.map(({ oldPath }) => oldPath);
      const numbers = numbersAmong(paths, chosen);
      const answer = await asFileWork(post<FileRenameResult>('/api/files/rename', { renames, numbers }));
      if (answer instanceof Failure) return { renamed: [], errors: answer.errorsFor(paths) };
      const renamed = answer.renamed.map(({ oldPath }) => oldPath);
      if (renamed.length > 0) refreshFoldersOf(renamed);
      const errors = answer.errors.map(({ oldPath, error }) => ({ file: oldPath, error }));
      return { renamed, errors };
    },

    async deleteFiles(files) {
      const paths = files.map(({ path }) => path);
      const body = { files: paths, numbers: numbersOf(files) };
      const answer = await asFileWork(post<FileDeleteResult>('/api/files/delete', body));
      // Also after a failure: some of the files may have gone before it.
      refreshFoldersOf(paths);
      return answer instanceof Failure ? { deleted: [], errors: answer.errorsFor(paths) } : answer;
    },

    async muteVideos(files, replaceOriginal) {
      const paths = files.map(({ path }) => path);
      const body = { paths, replaceOriginal, numbers: numbersOf(files) };
      const answer = await asFileWork(post<{ results: MuteResult[] }>('/api/files/mute-video', body));
      refreshFoldersOf(paths);
      if (!(answer instanceof Failure)) return answer.results;
      return paths.map((path) => ({ file: fileNameOf(path), ok: false, error: answer.reason }));
    },

    async previewFpsFix(paths) {
      const answer = await post<{ rows: FpsFixPreviewRow[] }>('/api/files/fps-fix/preview', { paths });
      if (!(answer instanceof Failure)) return answer.rows;
      getClientLogger('files').error('fps-fix preview failed', { op: 'fps-fix', error: answer.reason });
      return paths.map((path) => ({
        path,
        fileName: fileNameOf(path),
        action: 'excluded',
        reason: 'probe_failed',
      }));
    },

    async fixVideoFps(items, replaceOriginal, chosen) {
      const paths = items.map(({ path }) => path);
      const body = { items, replaceOriginal, numbers: numbersAmong(paths, chosen) };
      const answer = await asFileWork(post<{ results: FpsFixResult[] }>('/api/files/fps-fix/execute', body));
      refreshFoldersOf(paths);
      if (!(answer instanceof Failure)) return answer.results;
      return paths.map((path) => ({ path, ok: false, error: answer.reason }));
    },
  };
}

/** Why there is no answer. */
class Failure {
  constructor(
    readonly reason: string,
    /** The one file because of which the server has refused all. */
    readonly leftFile?: string,
  ) {}

  errorsFor(paths: readonly string[]): FileError[] {
    const files = this.leftFile === undefined ? paths : [this.leftFile];
    return files.map((file) => ({ file, error: this.reason }));
  }
}
