/** The model's server is failing. These count toward giving a batch up. */
const INFRA_FAILURE_CODES = ['connection', 'model-crash', 'server-5xx', 'model-missing', 'timeout'] as const;

/** This one file or request cannot succeed. It is skipped, and nothing is counted. */
type ContentCode =
  | 'provider-rejected'
  | 'unknown'
  | 'parse-failure'
  | 'output-limit'
  | 'no-frames'
  | 'unsupported-format'
  | 'corrupt-media'
  | 'file-left';

export type AiFailureCode = (typeof INFRA_FAILURE_CODES)[number] | ContentCode;

export const MAX_CONSECUTIVE_INFRA_FAILURES = 5;

export function isInfraError(code: string | undefined): boolean {
  return INFRA_FAILURE_CODES.some((infra) => infra === code);
}
