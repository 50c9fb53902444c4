/*
 * Builds one button description per enabled agency, keyed by agency id, for a status refresh over
 * the open folder's files. Agencies, running refreshes and the open folder come from shared hooks,
 * while the file list comes from the caller.
 */
import { useTranslation } from 'react-i18next';
import { enabledAgencyIds } from '../../../lib/agencies/agency-switches';
import { fileNameOf } from '../../../lib/files/paths';
import { useAgencyEnabled } from '../../../lib/settings/settings';
import { requestStatusRefresh, useRefreshingAgencies } from '../../../processing/approvals/status-refresh';
import { statusRefreshMenuKey } from '../../../processing/approvals/status-refresh-texts';
import { guarded } from '../state/questions';
import { useScreen } from '../state/screen-state';
import type { AgencyStatusCountRowsProps } from './AgencyStatusCountRows';

/** The "Update Status" buttons above the open folder's files; for all of them, whatever the filter shows. */
export function useAgencyRowActions(
  folderFiles: readonly { path: string }[] = [],
): AgencyStatusCountRowsProps['statusUpdateActions'] {
  const { t } = useTranslation('workspace');
  const agencies = enabledAgencyIds(useAgencyEnabled());
  const running = useRefreshingAgencies();
  const folder = useScreen('selectedFolder');
  const isGroupView = useScreen('groupFolders') !== null;
  // A group view, no open folder or an empty list yields undefined rather than an empty record.
  // The check follows the hooks because their order must not change between renders.
  if (isGroupView || !folder || folderFiles.length === 0) return undefined;
  return Object.fromEntries(
    agencies.map((agency) => [
      agency,
      {
        label: t('grid.agencyRow.updateStatus'),
        title: `${t(statusRefreshMenuKey(agency))} — ${t('grid.agencyRow.updateStatusScope')}`,
        running: running.includes(agency),
        onClick: guarded(() => {
          // The result is dropped on purpose: the busy flag comes from `useRefreshingAgencies`,
          // not from this call.
          void requestStatusRefresh(
            agency,
            { files: folderFiles.map(({ path }) => path) },
            fileNameOf(folder),
          );
        }),
      },
    ]),
  );
}
