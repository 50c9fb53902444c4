const REJECTION_REASON_LABELS = new Map([
  ['similar_content', 'Similar Content'],
  ['identical_submission', 'Identical Submission'],
  ['quality_standards-photo_video', 'Quality Standards'],
  ['ai_generated_content', 'AI Generated Content'],
]);

const REJECTION_CODE_LIST_PATTERN = /^[a-z0-9][a-z0-9_.-]*(,[a-z0-9][a-z0-9_.-]*)*$/;

/** Shutterstock gives its reasons as a list of codes. Anything else is a reviewer's own words. */
export function formatRejectionReason(reason?: string | null): string {
  if (!reason || !REJECTION_CODE_LIST_PATTERN.test(reason)) return reason ?? '';
  return reason
    .split(',')
    .map((code) => REJECTION_REASON_LABELS.get(code) ?? titleCaseReasonCode(code))
    .join(', ');
}

function titleCaseReasonCode(code: string): string {
  return code.replaceAll('_', ' ').replace(/(^|[ -])[a-z]/g, (start) => start.toUpperCase());
}

export function datePartOf(dateTime: string): string {
  return dateTime.split(/[ T]/)[0] || dateTime;
}
