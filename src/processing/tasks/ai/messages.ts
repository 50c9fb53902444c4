import { t } from 'i18next';
import type { AiFailureCode } from '../../../../common/ai/failures';
import type { PreflightCode } from '../../../../common/ai/readiness';

/** A key of the "ai" texts, with its values. */
export interface AiMessage {
  key: string;
  values?: Record<string, string>;
}

/** The end of the key, and the name under which the text takes the detail. */
const PREFLIGHT_TEXTS: Record<PreflightCode, [key: string, detailName?: string]> = {
  'not-installed': ['notInstalled'],
  'model-missing': ['modelMissing', 'model'],
  'start-timeout': ['startTimeout'],
  'foreign-owner': ['foreignOwner', 'pid'],
  'pinned-not-provisioned': ['pinned-not-provisioned'],
  'pinned-provision-failed': ['pinned-provision-failed'],
  'pinned-port-occupied': ['pinned-port-occupied', 'detail'],
  'llamacpp-not-provisioned': ['llamacpp-not-provisioned', 'detail'],
  'llamacpp-model-missing': ['llamacpp-model-missing', 'detail'],
  'llamacpp-start-timeout': ['llamacpp-start-timeout', 'detail'],
  'llamacpp-model-load-failed': ['llamacpp-model-load-failed', 'detail'],
  'llamacpp-port-occupied': ['llamacpp-port-occupied', 'detail'],
  'llamacpp-path-unsupported': ['llamacpp-path-unsupported', 'detail'],
};

const FAILURE_TEXTS: Record<AiFailureCode, string> = {
  connection: 'connection',
  'model-crash': 'modelCrash',
  'server-5xx': 'server5xx',
  'model-missing': 'modelMissing',
  timeout: 'timeout',
  'no-frames': 'noFrames',
  'unsupported-format': 'unsupportedFormat',
  'corrupt-media': 'corruptMedia',
  'parse-failure': 'parseFailure',
  'provider-rejected': 'providerRejected',
  'output-limit': 'outputLimit',
  unknown: 'unknown',
};

export function preflightCodeToMessage(code: string, detail = ''): AiMessage {
  if (!Object.hasOwn(PREFLIGHT_TEXTS, code)) return { key: 'preflight.unknown', values: { code } };
  const [key, detailName] = PREFLIGHT_TEXTS[code as PreflightCode];
  return { key: `preflight.${key}`, ...(detailName && { values: { [detailName]: detail } }) };
}

export function failureCodeToMessage(code = 'unknown'): AiMessage {
  if (!Object.hasOwn(FAILURE_TEXTS, code)) return { key: 'runSummary.code.unknown', values: { code } };
  return { key: `runSummary.code.${FAILURE_TEXTS[code as AiFailureCode]}` };
}

export function preflightFailureText(code?: string, detail?: string, error?: string): string {
  if (!code && error) return error;
  const { key, values } = preflightCodeToMessage(code || 'preflight', detail);
  return t(`ai:${key}`, { ...values });
}
