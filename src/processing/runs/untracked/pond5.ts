/*
 * Sets up the Pond5 run on the shared upload-and-apply hook and adds one action, which posts
 * `select-ready` without waiting for the answer.
 */
import { translateErrorCode } from '../../../lib/text/i18n';
import type { UploadInputs } from '../use-upload-targets';
import { postRun } from './untracked-run';
import { type UploadApplyRun, type UploadApplyRunConfig, useUploadApplyRun } from './upload-apply';

export const POND5_RUN_CONFIG: UploadApplyRunConfig = {
  agency: 'pond5',
  // Only the exact text '0' turns headless off, so a setting that was never saved leaves it on.
  moreOfRequest: (settings) => ({ headless: settings.submission_headless !== '0' }),
  formatError: (t, { code, error }) =>
    code === 'reviewWindowOpen' ? t('operate:pond5.error.reviewWindowOpen') : translateErrorCode(error, t),
};

interface Pond5Actions extends UploadApplyRun {
  /** Acts on what waits at Pond5, whatever is selected here. */
  selectReady: () => void;
}

export function usePond5Actions(inputs: UploadInputs): Pond5Actions {
  const run = useUploadApplyRun(inputs, POND5_RUN_CONFIG);
  return { ...run, selectReady: () => void postRun(POND5_RUN_CONFIG, 'select-ready', {}) };
}
