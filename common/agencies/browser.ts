import type { AgencyId } from './agencies';

/** The agencies whose website Corvalo drives in Chrome. */
export type BrowserAgency = Exclude<AgencyId, 'dreamstime'>;

/** What a profile is used for. */
export type BrowserLockFlow =
  | 'submit'
  | 'legacy-submit'
  | 'login'
  | 'legacy-login'
  | 'list-images'
  | 'list-releases'
  | 'approval-check'
  | 'approval-fetch-live'
  | 'approval-status-refresh'
  | 'earnings-live'
  | 'earnings-backfill'
  | 'show-sftp-info'
  | 'test-connection'
  | 'test-portal-connection'
  | 'batch-page-count';

export type BrowserLockState = 'queued' | 'running' | 'idle' | 'waiting-for-input';

export interface BrowserLockEvent {
  type: 'browser-lock';
  lockState: BrowserLockState;
  profileDir: string;
  agency: BrowserAgency;
  flow: BrowserLockFlow;
  /** Only when queued: how many were ahead, the running one included. */
  queuePosition?: number;
}

/** Text keys. One of them is the whole message of a failed start of Chrome, and the page words it. */
export const BROWSER_LAUNCH_CODES = {
  chromeNotFound: 'submission.browser.chromeNotFound',
  macAppManagementDenied: 'submission.browser.macAppManagementDenied',
  noScreen: 'submission.browser.noScreen',
  launchFailed: 'submission.browser.launchFailed',
} as const;

export type BrowserLaunchCode = (typeof BROWSER_LAUNCH_CODES)[keyof typeof BROWSER_LAUNCH_CODES];

/** Whether macOS lets Corvalo start Chrome. */
export interface ChromeProbeOutcome {
  platform: string;
  result: 'not-applicable' | 'unchecked' | 'ok' | 'failed';
  code?: BrowserLaunchCode;
  detail?: string;
  checkedAt?: string;
}

/** The answer of GET /api/agency-recordings/summary. */
export interface RecordingsSummary {
  files: number;
  bytes: number;
}
