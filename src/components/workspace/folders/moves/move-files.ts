import type { QueryClient } from '@tanstack/react-query';
import { folderKey } from '../../../../../common/paths';
import { describeServerError } from '../../../../lib/client/api';
import { flushPendingSettingWrites } from '../../../../lib/client/pending-writes';
import { folderContentsKey } from '../../../../lib/client/queries';
import { moveFiles } from '../../../../lib/files/files';
import type { ChosenFile } from '../../../../lib/files/numbers';
import { parentFolderOf } from '../../../../lib/files/paths';
import { notify } from '../../../../lib/shell/toast';
import { formatErrorSummary } from '../../../../lib/text/format';
import type { Translate } from '../../../../lib/text/i18n';

/** Moves files and says which of them stayed. Files that lie there already are left alone. */
export async function moveFilesToFolder(
  files: readonly ChosenFile[],
  destination: string,
  queryClient: QueryClient,
  t: Translate,
): Promise<void> {
  const folders = new Set(files.map(({ path }) => parentFolderOf(path)));
  if ([...folders].every((folder) => folderKey(folder) === folderKey(destination))) return;
  try {
    // What was typed for the files is stored under their old paths.
    await flushPendingSettingWrites();
    const text = t('workspace:contextMenu.moving', { count: files.length });
    const { errors } = await notify.during(text, moveFiles(files, destination));
    if (errors.length > 0)
      notify.error(formatErrorSummary(t('workspace:contextMenu.moveErrorAlert'), errors));
  } catch (error) {
    notify.error(t('workspace:contextMenu.moveFailed', { reason: describeServerError(error, t) }));
  }
  // Also after a failure: some of the files may have gone before it.
  for (const folder of folders.add(destination)) {
    void queryClient.invalidateQueries({ queryKey: folderContentsKey(folder) });
  }
}
