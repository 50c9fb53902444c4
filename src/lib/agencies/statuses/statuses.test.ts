import { expect, it } from 'vitest';
import { agencyBadgeStatus, agencySortRank, msStatusSortRank, type StatusFile } from './file-status';
import { datePartOf, formatRejectionReason } from './rejections';
import { countAgencyStatuses, offeredStatusCodes, statusTest } from './status-facets';

const planned = { adobe: { scheduledAt: '2026-03-01 09:00', status: 'pending' } } as const;
const FILES = {
  none: {},
  planned: { scheduled: planned },
  new: { adobeStatus: 1, adobeApproval: 'approved' },
  uploaded: { adobeStatus: 2 },
  refused: { adobeStatus: 2, adobeApproval: 'rejected' },
  submitted: { adobeStatus: 3 },
  approved: { adobeStatus: 3, adobeApproval: 'approved' },
  rejected: {
    adobeStatus: 3,
    adobeApproval: 'rejected',
    shutterstockStatus: 3,
    shutterstockApproval: 'approved',
  },
} satisfies Record<string, StatusFile>;
const all: StatusFile[] = Object.values(FILES);

it.each([
  ['AN', 'none'],
  ['AU', 'new uploaded refused'],
  ['AS', 'submitted'],
  ['AP', 'new approved'],
  ['AR', 'refused rejected'],
  ['A-SCHED', 'planned'],
  ['A-UNSCHED', 'none uploaded'],
  ['AN SP', 'none rejected'],
])('the filter %s shows: %s', (codes, expected) => {
  const passes = statusTest(new Set(codes.split(' ')));
  const names = Object.entries(FILES).flatMap(([name, file]) => (passes(file) ? [name] : []));
  expect(names.join(' ')).toBe(expected);
});

it('counts a file in every column whose filter shows it', () => {
  expect(countAgencyStatuses(all).adobe).toEqual({
    none: 1,
    uploaded: 3,
    submitted: 1,
    approved: 2,
    rejected: 2,
    scheduled: 1,
    unscheduled: 2,
  });
});

it('offers "none" whatever is planned, and "not scheduled" whatever is final', () => {
  const atAdobe = (file: StatusFile) =>
    [...offeredStatusCodes([file])].filter((code) => code.startsWith('A'));
  expect(atAdobe(FILES.planned)).toEqual(['AN', 'A-SCHED']);
  expect(atAdobe(FILES.rejected)).toEqual(['A-UNSCHED', 'AR']);
});

it('shows a verdict once the file has left, and sorts by it once the file is submitted', () => {
  expect(all.map((file) => agencyBadgeStatus(file, 'adobe') ?? '-').join(' ')).toBe(
    '- - - uploaded rejected submitted approved rejected',
  );
  expect(all.map((file) => agencySortRank(file, 'adobe'))).toEqual([0, 0, 1, 2, 2, 3, 4, 5]);
  expect(msStatusSortRank({ adobeStatus: 2, gettyStatus: 3, gettyApproval: 'approved' })).toBe(4);
});

it.each([
  [
    formatRejectionReason('similar_content,quality_standards-photo_video'),
    'Similar Content, Quality Standards',
  ],
  [formatRejectionReason('noise-reduction_issue,v2.x'), 'Noise-Reduction Issue, V2.x'],
  [formatRejectionReason('Similar content'), 'Similar content'],
  [formatRejectionReason(null), ''],
  [datePartOf('2026-03-01T09:00:00'), '2026-03-01'],
  [datePartOf('Tuesday'), 'Tuesday'],
])('words a rejection: %s', (text, expected) => expect(text).toBe(expected));
