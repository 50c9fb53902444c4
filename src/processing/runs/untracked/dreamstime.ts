/*
 * Gives the shared upload-and-apply run its Dreamstime parts: the credential keys, the progress
 * texts and the summary. A message without a code is shown as it came.
 */
import { AGENCY_CREDENTIAL_KEYS } from '../../../lib/agencies/credentials';
import { formatDreamstimeSummary } from './dreamstime-summary';
import type { UploadApplyRunConfig } from './upload-apply';

export const DREAMSTIME_RUN_CONFIG: UploadApplyRunConfig = {
  agency: 'dreamstime',
  credentials: () => AGENCY_CREDENTIAL_KEYS.dreamstime,
  // Its codes are whole text keys.
  formatProgress: (t, { code, params, message }) =>
    code ? t(`operate:${code}`, { ...params, defaultValue: message }) : message,
  formatSummary: formatDreamstimeSummary,
};
