import i18next from 'i18next';
import type { TrackedAgency } from '../../../common/agencies/agencies';
import { PROFILE_BUSY_CODES, type StatusRefreshTarget } from '../../../common/agencies/status-refresh';
import { unlockPortals } from '../../lib/agencies/credentials';
import { fetchStatusRefreshCount, requestFolderStatusRefresh } from '../../lib/agencies/statuses/approvals';
import { describeServerError, ServerError } from '../../lib/client/api';
import { notify } from '../../lib/shell/toast';
import { type Translate, translateErrorCode } from '../../lib/text/i18n';
import { createStore, useField } from '../../lib/view/store';
import { recordApprovalDelta, rereadVerdicts } from './approval-check';
import { folderStatusRefreshMessage, wordsOf } from './status-refresh-texts';

/* "Update status": count, ask the user, run, and tell the result. The agencies may run side by side. */

interface PendingRefresh {
  agency: TrackedAgency;
  target: StatusRefreshTarget;
  displayName: string;
  count: number;
}

const STATUS_REFRESH_TOAST_MS = 6000;

const t: Translate = (key, values) => i18next.t(key, { ...values });

/** The first question is shown. */
const refresh = createStore<{ pending: readonly PendingRefresh[]; running: readonly TrackedAgency[] }>({
  pending: [],
  running: [],
});

export const usePendingRefresh = (): PendingRefresh | undefined => useField(refresh, 'pending')[0];
export const useRefreshingAgencies = () => useField(refresh, 'running');

export async function requestStatusRefresh(
  agency: TrackedAgency,
  target: StatusRefreshTarget,
  displayName: string,
): Promise<void> {
  try {
    const count = await fetchStatusRefreshCount(agency, target);
    const others = refresh.get().pending.filter((other) => other.agency !== agency);
    refresh.set({ pending: [...others, { agency, target, displayName, count }] });
  } catch (error) {
    notify.error(wordsOf(agency, t)('failed', { error: describeServerError(error, t) }));
  }
}

export const cancelStatusRefresh = () => refresh.set({ pending: refresh.get().pending.slice(1) });

export async function confirmStatusRefresh(): Promise<void> {
  const [request] = refresh.get().pending;
  cancelStatusRefresh();
  if (!request || request.count === 0) return;
  const { agency, target, count } = request;
  const words = wordsOf(agency, t);
  // A second one would be refused, and its toast would take the place of the first one's.
  if (refresh.get().running.includes(agency)) return notify.error(words('busy'));

  const id = `${agency}-status-refresh`;
  const resultToast = { id, duration: STATUS_REFRESH_TOAST_MS };
  notify.info(words('checking', { count }), { id, duration: Number.POSITIVE_INFINITY });
  refresh.set({ running: [...refresh.get().running, agency] });
  try {
    await unlockPortals([agency]);
    const result = await requestFolderStatusRefresh(agency, target);
    const { text, severity } = folderStatusRefreshMessage(agency, result, t);
    notify[severity](text, resultToast);
    // "+0" after a run that could check nothing would read as "nothing new".
    const delta = { approved: result.approved, rejected: result.rejected + result.deleted };
    recordApprovalDelta(agency, result.checked > result.couldNotCheck ? delta : undefined);
  } catch (error) {
    if (error instanceof ServerError && error.code === PROFILE_BUSY_CODES[agency]) {
      return notify.error(words('busy'), resultToast);
    }
    notify.error(
      words('failed', { error: translateErrorCode(describeServerError(error, t), t) }),
      resultToast,
    );
  } finally {
    refresh.set({ running: refresh.get().running.filter((other) => other !== agency) });
  }
  await rereadVerdicts();
}
