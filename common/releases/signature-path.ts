/** Move, line and curve commands with their numbers. No quote, bracket or letter that markup could use. */
const SIGNATURE_PATH_PATTERN = /^[MLQ0-9. -]*$/;

/** Whether a drawn signature is geometry and nothing else. The empty path of an unsigned form is fine. */
export function isSignaturePath(value: unknown): value is string {
  return typeof value === 'string' && SIGNATURE_PATH_PATTERN.test(value);
}
