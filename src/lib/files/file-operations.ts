import { useQueryClient } from '@tanstack/react-query';
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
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
import { invalidateFolderContentsOf } from './files';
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
  renameFiles: (renames: readonly FileRenameRequest[]) => Promise<RenameOutcome>;
  deleteFiles: (paths: readonly string[]) => Promise<FileDeleteResult>;
  muteVideos: (paths: readonly string[], replaceOriginal: boolean) => Promise<MuteResult[]>;
  previewFpsFix: (paths: readonly string[]) => Promise<FpsFixPreviewRow[]>;
  fixVideoFps: (items: readonly FpsFixItem[], replaceOriginal: boolean) => Promise<FpsFixResult[]>;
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
  /** The answer, or why there is none. */
  const post = async <Body>(path: string, body: object): Promise<Body | string> => {
    try {
      return await fetchJson<Body>(path, { method: 'POST', body });
    } catch (error) {
      return describeServerError(error, t);
    }
  };

  return {
    async renameFiles(renames) {
      // What was typed for the files is stored under their old paths.
      await flushPendingSettingWrites();
      const answer = await post<FileRenameResult>('/api/files/rename', { renames });
      if (typeof answer === 'string') {
        return { renamed: [], errors: renames.map(({ oldPath }) => ({ file: oldPath, error: answer })) };
      }
      const renamed = answer.renamed.map(({ oldPath }) => oldPath);
      if (renamed.length > 0) refreshFoldersOf(renamed);
      const errors = answer.errors.map(({ oldPath, error }) => ({ file: oldPath, error }));
      return { renamed, errors };
    },

    async deleteFiles(paths) {
      const answer = await post<FileDeleteResult>('/api/files/delete', { files: paths });
      // Also after a failure: some of the files may have gone before it.
      refreshFoldersOf(paths);
      if (typeof answer !== 'string') return answer;
      return { deleted: [], errors: paths.map((path) => ({ file: fileNameOf(path), error: answer })) };
    },

    async muteVideos(paths, replaceOriginal) {
      const answer = await post<{ results: MuteResult[] }>('/api/files/mute-video', {
        paths,
        replaceOriginal,
      });
      refreshFoldersOf(paths);
      if (typeof answer !== 'string') return answer.results;
      return paths.map((path) => ({ file: fileNameOf(path), ok: false, error: answer }));
    },

    async previewFpsFix(paths) {
      const answer = await post<{ rows: FpsFixPreviewRow[] }>('/api/files/fps-fix/preview', { paths });
      if (typeof answer !== 'string') return answer.rows;
      getClientLogger('files').error('fps-fix preview failed', { op: 'fps-fix', error: answer });
      return paths.map((path) => ({
        path,
        fileName: fileNameOf(path),
        action: 'excluded',
        reason: 'probe_failed',
      }));
    },

    async fixVideoFps(items, replaceOriginal) {
      const answer = await post<{ results: FpsFixResult[] }>('/api/files/fps-fix/execute', {
        items,
        replaceOriginal,
      });
      refreshFoldersOf(items.map(({ path }) => path));
      if (typeof answer !== 'string') return answer.results;
      return items.map(({ path }) => ({ path, ok: false, error: answer }));
    },
  };
}
