/* Hands replies that the run holds anyway to the recorder. Nothing here asks the portal, and nothing fails a run. */
import type { PortalAnswer } from '../../browser/portal-request';
import { recordAgencyReply } from '../../recorder/recorder';
import type { AgencyReplyInput } from '../../recorder/recording';
import { classifyFtpError, errorCode, ftpMessage } from '../../transfer/transfer-error-kinds';
import type { UploadResult } from '../../transfer/upload-contract';
import type { MediaType } from './media';
import { isSubmissionLimitText } from './page/notifications';

export function recordShutterstockFtpsRefusal(
  result: UploadResult,
  attempted: number,
  aborted: boolean,
): void {
  if (attempted === 0 || aborted || result.connectedWorkers > 0 || result.succeeded.length > 0) return;
  const error = result.connectError;
  if (classifyFtpError(error) !== 'login-refused') return;
  const code = errorCode(error);
  record({
    step: 'ftps-login-refused',
    method: 'FTPS',
    url: '',
    status: null,
    body: {
      code: typeof code === 'number' || typeof code === 'string' ? code : null,
      message: ftpMessage(error),
    },
  });
}

export function recordShutterstockNotification({ text = '' }: { text?: string }): void {
  record({
    step: (reply) => (isSubmissionLimitText(reply.text) ? 'weekly-limit' : 'submit-notification'),
    method: 'PAGE',
    url: '',
    status: null,
    body: text,
  });
}

/** The first page of the awaiting list. */
export function recordShutterstockIngestedPage(
  { status, finalUrl, text }: PortalAnswer,
  mediaType: MediaType,
  endpoint: string,
): void {
  const url = `${endpoint}?mediaType=${mediaType}&workflowStatus=ingested&page=1`;
  record({ step: 'ingested-list', variant: mediaType, method: 'GET', url, status, finalUrl, body: text });
}

export function recordShutterstockBucketPage(
  { url, status, text }: PortalAnswer,
  mediaType: MediaType,
): void {
  record({ step: 'not-submitted-list', variant: mediaType, method: 'GET', url, status, body: text });
}

export function shutterstockOutcomeVariant(mediaType: MediaType, listStatus: string): string {
  return `${mediaType}-${listStatus}`;
}

function record(reply: Omit<AgencyReplyInput, 'agency'>): void {
  recordAgencyReply({ agency: 'shutterstock', ...reply });
}
