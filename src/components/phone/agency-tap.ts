import i18next from 'i18next';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { EnrichedFile } from '../../../common/library/records';
import { AGENCY_SHORT_NAMES } from '../../lib/agencies/agency-names';
import { sendableFilesFor } from '../../lib/agencies/unsubmitted';
import { withContentTypeOverride } from '../../processing/submit/run-options';
import type { SubmitRequest } from '../../processing/submit/submit-flow';
import { agencyDisplayName } from '../../processing/tasks/agency/run-messages';
import { canAskToSubmit } from '../operate/operate-actions';
import { operate } from '../operate/operate-state';
import { listedIn, submitAndShow } from '../submit/entry-points';
import { screen } from '../workspace/state/screen-state';
import { getSelectedFiles } from '../workspace/state/selection';
import { hiddenAmong } from './in-scope';

/** The tiles do not show it. */
function unready(files: readonly EnrichedFile[]): string {
  const count = files.filter(({ metadataComplete }) => metadataComplete === false).length;
  return count > 0 ? ` ${i18next.t('workspace:list.metadataIncomplete')}: ${count}` : '';
}

/**
 * The touch layout's submission. Asks, and submits the selection as it is, or else the whole folder with its
 * incomplete files described first.
 */
export async function handleAgencyTap(
  agency: TrackedAgency,
  onLeaving: SubmitRequest['onLeaving'],
): Promise<void> {
  const folder = screen.get().selectedFolder;
  const selected = getSelectedFiles();
  const total = selected.length;
  if (!folder || !(await canAskToSubmit(agency, AGENCY_SHORT_NAMES[agency]))) return;
  const files = sendableFilesFor(total > 0 ? selected : listedIn(folder), agency);
  // On a slow line the user may be elsewhere by now, and would take the question for that folder's.
  if (files.length === 0 || screen.get().selectedFolder !== folder) return;

  const name = agencyDisplayName(agency);
  const title =
    total > 0
      ? i18next.t('workspace:mobile.submitSelected', { n: files.length, total, agency: name }) +
        unready(files)
      : i18next.t('operate:submit.submitConfirm', { count: files.length, agency: name }) + hiddenAmong(files);
  const onConfirm = (contentType?: string) =>
    void submitAndShow({
      agency,
      folder,
      // None that arrived while the question stood.
      files,
      // Nobody sits at the computer on which a window would open.
      options: withContentTypeOverride({ headless: true }, contentType),
      withoutAi: total > 0,
      onLeaving,
    });
  operate.set({ confirm: { title, override: { agency, files }, onConfirm } });
}
