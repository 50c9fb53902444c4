import type { QueryClient } from '@tanstack/react-query';
import { describeServerError } from '../../../../lib/client/api';
import { flushPendingSettingWrites } from '../../../../lib/client/pending-writes';
import type { moveFiles } from '../../../../lib/files/files';
import { parentFolderOf, toPathKey } from '../../../../lib/files/paths';
import { notify } from '../../../../lib/shell/toast';
import { formatErrorSummary } from '../../../../lib/text/format';
import type { Translate } from '../../../../lib/text/i18n';

/** Moves files and says which of them stayed. Files that lie there already are left alone. */
export async function moveFilesToFolder(
  paths: readonly string[],
  destination: string,
  openFolder: string | null,
  closePicker: () => void,
  move: typeof moveFiles,
  queryClient: QueryClient,
  t: Translate,
  alert: (text: string) => void = notify.error,
): Promise<void> {
  closePicker();
  if (paths.every((path) => toPathKey(parentFolderOf(path)) === toPathKey(destination))) return;
  try {
    // What was typed for the files is stored under their old paths.
    await flushPendingSettingWrites();
    const text = t('workspace:contextMenu.moving', { count: paths.length });
    const { errors } = await notify.during(text, move(paths, destination));
    if (errors.length > 0) alert(formatErrorSummary(t('workspace:contextMenu.moveErrorAlert'), errors));
  } catch (error) {
    alert(t('workspace:contextMenu.moveFailed', { reason: describeServerError(error, t) }));
  }
  // Also after a failure: some of the files may have gone before it.
  for (const folder of new Set([openFolder, destination])) {
    if (folder) void queryClient.invalidateQueries({ queryKey: ['folder-contents', folder] });
  }
}
