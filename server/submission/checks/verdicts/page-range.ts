import type { PageRange } from '../../../../common/agencies/approvals';
import { getSetting } from '../../../services/storage/settings';

export const DEFAULT_PAGE_RANGE: PageRange = { startPage: 1, endPage: 100 };

/** "3-10", or "10" for the first ten. */
export function parsePageRange(raw: string | null): PageRange {
  const text = (raw ?? '').trim();
  const [, first, last = text] = /^(\d+)\s*-\s*(\d+)$/.exec(text) ?? [];
  const startPage = Number(first ?? 1);
  const endPage = Number.parseInt(last, 10);
  return startPage >= 1 && endPage >= startPage ? { startPage, endPage } : DEFAULT_PAGE_RANGE;
}

/** Of a run that names no pages. */
export function getPageRange(): PageRange {
  return parsePageRange(getSetting('approvalFetchPages'));
}
