import i18next from 'i18next';
import { agencyKey, type TrackedAgency } from '../../../common/agencies/agencies';
import { AGENCY_LABEL_KEYS } from '../../lib/agencies/agency-names';
import { credentialsToSend } from '../../lib/agencies/credentials';
import type { RunOptions } from '../../lib/jobs/jobs';
import { canUseCredentials } from '../../lib/settings/credentials';
import { type FreshSettings, readSettingsAfresh, type SettingsMap } from '../../lib/settings/settings';
import { notify } from '../../lib/shell/toast';
import { jobsLog } from '../tasks/task-store';

/** How the settings want a submission to run, and whether they want it at all. */

/** The last step before anything is sent. Null when nothing may be; the user has then been told why. */
export async function prepareSubmit(agency: TrackedAgency): Promise<ReturnType<typeof runOptionsOf> | null> {
  const fresh = await readSubmitSettings();
  if (!fresh) return null;
  if (fresh.switches[agencyKey(agency)] !== false) {
    const canSignIn = await canUseCredentials(credentialsToSend(agency, fresh.settings));
    return canSignIn ? runOptionsOf(fresh.settings) : null;
  }
  jobsLog.warn(`${agency} is disabled in Settings`, { op: 'submit' });
  notify.error(
    i18next.t('operate:submit.asgSkip.disabled', { agency: i18next.t(AGENCY_LABEL_KEYS[agency]) }),
  );
  return null;
}

/** Auto Submit may have been switched off on another device, and a submission cannot be taken back. */
export async function readSubmitSettings(): Promise<FreshSettings | null> {
  try {
    return await readSettingsAfresh();
  } catch (error) {
    jobsLog.warn('settings could not be read, nothing submitted', { op: 'submit', error: String(error) });
    notify.error(i18next.t('operate:submit.settingsUnread'));
    return null;
  }
}

export function runOptionsOf(settings: SettingsMap): { dryRun: boolean; headless: boolean } {
  return { dryRun: settings.submission_dryrun === '1', headless: settings.submission_headless !== '0' };
}

export function withContentTypeOverride(options: RunOptions, override?: string | null): RunOptions {
  return typeof override === 'string' ? { ...options, contentTypeOverride: override } : options;
}
