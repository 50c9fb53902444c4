import type { TrackedAgency } from '../../../common/agencies/agencies';
import type { GettyBatchPageSummary, PageRange, Verdict } from '../../../common/agencies/approvals';

/* Which pages of an agency's lists a check reads. */

export interface ApprovalRange extends PageRange {
  status: Verdict;
}

/** The form of the page dialog. */
export type ApprovalRangeValues = Record<Verdict, PageRange & { isTicked: boolean }>;

export const VERDICTS: readonly Verdict[] = ['approved', 'rejected'];
export const RANGE_SPAN_DEFAULT = 10;
export const RANGE_SPAN_WIDE = 50;
const DEFAULT_PAGES = 5;

const FIRST_PAGES = { isTicked: true, startPage: 1, endPage: DEFAULT_PAGES };
export const DEFAULT_RANGE_VALUES: ApprovalRangeValues = { approved: FIRST_PAGES, rejected: FIRST_PAGES };

export const defaultRangeEnd = (start: number) => start + DEFAULT_PAGES - 1;
export const clampRangeEnd = (start: number, end: number, span: number) =>
  Math.min(Math.max(end, start), start + span - 1);

export function rangesFromValues(values: ApprovalRangeValues): ApprovalRange[] {
  return VERDICTS.flatMap((status) => {
    const { isTicked, startPage, endPage } = values[status];
    return isTicked && startPage > 0
      ? { status, startPage, endPage: clampRangeEnd(startPage, endPage, RANGE_SPAN_WIDE) }
      : [];
  });
}

export function nextRangeValues(values: ApprovalRangeValues): ApprovalRangeValues {
  const next = ({ isTicked, startPage, endPage }: ApprovalRangeValues[Verdict]) => {
    const step = isTicked ? endPage - startPage + 1 : 0;
    return { isTicked, startPage: startPage + step, endPage: endPage + step };
  };
  return { approved: next(values.approved), rejected: next(values.rejected) };
}

/** New verdicts stand on the first pages, so who looks again later begins there. */
const REMEMBERED_MS = 3_600_000;
const remembered = new Map<TrackedAgency, { values: ApprovalRangeValues; at: number }>();

export function lastApprovalRangeValues(agency: TrackedAgency): ApprovalRangeValues {
  const last = remembered.get(agency);
  return last && Date.now() - last.at < REMEMBERED_MS ? last.values : DEFAULT_RANGE_VALUES;
}

/** The dialog opens with these ticked; a status without a range keeps its pages. */
export function rememberApprovalRanges(agency: TrackedAgency, ranges: readonly ApprovalRange[]): void {
  const values = { ...lastApprovalRangeValues(agency) };
  for (const status of VERDICTS) {
    const range = ranges.find((each) => each.status === status);
    const { startPage, endPage } = range ?? values[status];
    values[status] = { isTicked: range !== undefined, startPage, endPage };
  }
  remembered.set(agency, { values, at: Date.now() });
}

export function pagesWithNewReviews(summaries: readonly GettyBatchPageSummary[]): number[] {
  return summaries
    .filter((page) => page.trackedAccepted > page.dbApproved || page.trackedRejected > page.dbRejected)
    .map(({ page }) => page)
    .sort((a, b) => a - b);
}
