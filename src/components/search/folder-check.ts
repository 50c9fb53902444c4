import { t } from 'i18next';
import { describeServerError } from '../../lib/client/api';
import { getClientLogger } from '../../lib/client/client-log';
import { purgeFolder } from '../../lib/files/orphans';
import { parentFolderOf } from '../../lib/files/paths';
import { parseSourceUnavailable } from '../../lib/files/sources';
import { checkExistence } from '../../lib/search/lookups';
import { notify } from '../../lib/shell/toast';
import type { Store } from '../../lib/view/store';
import type { SearchState } from './search-state';

/** The index may know files that are gone from the disk. Whoever turns to a folder of them hears of it. */
export interface FolderCheck {
  /** Whether the folder is there, as far as anybody can tell. Otherwise the panel says what is wrong. */
  verifyFolderOnOpen: (folder: string) => Promise<boolean>;
  /** Takes files off the hits that have left the folder. Says nothing. */
  hideMissingFiles: (folder: string) => Promise<void>;
  /** Forgets all files of the folder that is gone. */
  confirmMissingFolderPurge: () => Promise<void>;
}

export function createFolderCheck(search: Store<SearchState>, refresh: () => unknown): FolderCheck {
  const log = getClientLogger('files');

  const ask = (folder: string) => {
    const files = search.get().hits.paths.filter((path) => parentFolderOf(path) === folder);
    return checkExistence(folder, files);
  };
  const hide = (paths: readonly string[]) => {
    if (paths.length === 0) return;
    search.set({ missingPaths: new Set([...search.get().missingPaths, ...paths]) });
  };
  const logFailure = (folder: string, error: unknown) => {
    const context = { op: 'folder-existence', folder, error: String(error) };
    log.warn('folder-existence check failed', context);
  };
  const tellNotPurged = (reason: unknown, context: object) => {
    log.error('orphan-purge failed', { op: 'orphan-purge', ...context });
    notify.error(describeServerError(reason, t));
  };

  return {
    async verifyFolderOnOpen(folder) {
      try {
        const answer = await ask(folder);
        const unavailableFolder = parseSourceUnavailable(answer, folder);
        search.set({ unavailableFolder });
        if (!answer.ok || !answer.body) return unavailableFolder === null;
        if (answer.body.folderExists) hide(answer.body.missingFiles);
        else search.set({ missingFolder: folder });
        return answer.body.folderExists;
      } catch (error) {
        logFailure(folder, error);
        return true;
      }
    },

    async hideMissingFiles(folder) {
      try {
        const { ok, body } = await ask(folder);
        if (ok && body) hide(body.missingFiles);
      } catch (error) {
        logFailure(folder, error);
      }
    },

    async confirmMissingFolderPurge() {
      const { missingFolder: folder } = search.get();
      if (folder === null) return;
      search.set({ missingFolder: null });
      try {
        const answer = await purgeFolder(folder);
        const unavailableFolder = parseSourceUnavailable(answer, folder);
        if (unavailableFolder) search.set({ unavailableFolder });
        else if (answer.ok) refresh();
        else tellNotPurged(answer.body, { folder, status: answer.status });
      } catch (error) {
        tellNotPurged(error, { folder, error: String(error) });
      }
    },
  };
}
