/*
 * Holds what is particular to Depositphotos in an upload-and-apply run: the credentials it needs,
 * the words for its progress and errors, and a toast when a login is needed. The shared run code
 * reaches these functions through the config object. Codes outside the known lists fall back to
 * the text that came with them.
 */
import { BROWSER_LAUNCH_CODES } from '../../../../common/agencies/browser';
import {
  DEPOSITPHOTOS_ERROR_CODES,
  DEPOSITPHOTOS_PROGRESS_CODES,
  DEPOSITPHOTOS_UPLOAD_METHOD_KEY,
  resolveDepositphotosUploadMethod,
} from '../../../../common/agencies/deliveries/depositphotos';
import { AGENCY_CREDENTIAL_KEYS } from '../../../lib/agencies/credentials';
import type { SettingsMap } from '../../../lib/settings/settings';
import { notify } from '../../../lib/shell/toast';
import type { Translate } from '../../../lib/text/i18n';
import { formatDepositphotosSummary } from './depositphotos-summary';
import type { MessageEvent, RunError } from './untracked-run';
import type { UploadApplyRunConfig } from './upload-apply';

export const DEPOSITPHOTOS_RUN_CONFIG: UploadApplyRunConfig = {
  agency: 'depositphotos',
  credentials: (settings) =>
    usesDepositphotosWebsiteUpload(settings) ? [] : AGENCY_CREDENTIAL_KEYS.depositphotos,
  formatProgress: formatDepositphotosProgress,
  formatSummary: formatDepositphotosSummary,
  formatError: formatDepositphotosError,
  onMessage: toastLoginNeeded,
};

/** Long enough for a replay of the run to show that the login is over. */
const LOGIN_TOAST_DELAY_MS = 300;
/**
 * Kept outside the function so that a later message can cancel a toast that is still waiting.
 */
let loginToast: ReturnType<typeof setTimeout> | undefined;

/** The login window may open behind this one. */
function toastLoginNeeded(t: Translate, { code }: MessageEvent, previous?: MessageEvent): void {
  // A repeated code leaves the timer alone, so the same login request does not warn twice. A
  // different code clears it: if loginNeeded is followed by another code 100 ms later, no toast
  // appears.
  if (code === previous?.code) return;
  clearTimeout(loginToast);
  if (code !== 'loginNeeded') return;
  loginToast = setTimeout(() => notify.warning(t('operate:depositphotos.loginToast')), LOGIN_TOAST_DELAY_MS);
}

function usesDepositphotosWebsiteUpload(settings: SettingsMap): boolean {
  return resolveDepositphotosUploadMethod(settings[DEPOSITPHOTOS_UPLOAD_METHOD_KEY]) === 'portal';
}

function formatDepositphotosProgress(t: Translate, { code, params, message }: MessageEvent): string {
  // The code becomes part of a text key, so only known ones go on to the translation.
  if (!DEPOSITPHOTOS_PROGRESS_CODES.some((known) => known === code)) return message;
  return t(`operate:depositphotos.progress.${code}`, { ...params, defaultValue: message });
}

function formatDepositphotosError(t: Translate, { code, params, error }: RunError): string {
  if (!DEPOSITPHOTOS_ERROR_CODES.some((known) => known === code)) return error;
  // Why Chrome did not start comes as a text key.
  const launchCode = Object.values(BROWSER_LAUNCH_CODES).find((known) => known === params?.detail);
  // Spread after params, the translated reason replaces the raw key. When no launch code was
  // found, spreading undefined adds nothing and the detail stays as it came.
  const detail = launchCode && { detail: t(`errors:${launchCode}`) };
  return t(`operate:depositphotos.error.${code}`, { ...params, ...detail, defaultValue: error });
}
