import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { EnrichedFile } from '../../../common/library/records';
import { createStore, useField } from '../../lib/view/store';

export interface ScheduleDialogRequest {
  files: readonly EnrichedFile[];
  /** Ticked at first, as far as they are switched on. */
  defaultAgencies: readonly TrackedAgency[];
}

const dialog = createStore<{ request: ScheduleDialogRequest | null }>({ request: null });

export const useScheduleRequest = () => useField(dialog, 'request');
export const closeScheduleDialog = () => dialog.set({ request: null });

export function openScheduleDialog(
  files: readonly EnrichedFile[],
  defaultAgencies: readonly TrackedAgency[],
): void {
  dialog.set({ request: { files, defaultAgencies } });
}
