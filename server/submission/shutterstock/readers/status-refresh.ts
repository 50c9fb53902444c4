import type { Page } from 'puppeteer-core';
import type { StatusRefreshCounts } from '../../../../common/agencies/status-refresh';
import {
  bumpReportOnRecordedDays,
  type ShutterApproval,
  type ShutterRejection,
  shutterStoreRead,
} from '../../../services/status-controller';
import { countOutcomes } from '../../checks/verdicts/status-refresh';
import type { RefreshConnection, StatusRefreshItem } from '../../core/verdict-readers';
import type { MediaType } from '../portal/media';
import {
  classifyShutterstockMediaStatus,
  fetchShutterstockMediaStatuses,
  type MediaStatus,
  SHUTTERSTOCK_DELETED_REASON,
} from './media-status';
import { readShutterstockRejectedReasons } from './rejected-reasons';
import { type ReviewListItem, rejectionDetailOf } from './review-api';

type Lookup = StatusRefreshItem & MediaStatus;
type ReasonLists = Map<MediaType, Map<string, ReviewListItem>>;

/** A media type's rejected list is read once in a run, and only when one of its files needs it. */
export function beginShutterstockRefresh(
  page: Page,
  signal?: AbortSignal,
): RefreshConnection['refreshGroup'] {
  const reasonLists: ReasonLists = new Map();
  return async (items) => {
    const answers = await fetchShutterstockMediaStatuses(page, items, signal);
    const statuses = answers.map(classifyShutterstockMediaStatus);
    const lookups = items.map((item, index): Lookup => ({ ...item, ...(statuses[index] as MediaStatus) }));
    if (lookups.every(({ kind }) => kind === 'login')) return { counts: {}, end: { loginRequired: true } };

    for (const { kind, mediaType } of lookups) {
      if (kind !== 'rejected' || reasonLists.has(mediaType)) continue;
      const list = await readShutterstockRejectedReasons(page, mediaType, signal);
      // With a list that was cut short, rejections would be stored without their reasons.
      if (signal?.aborted) break;
      reasonLists.set(mediaType, list);
    }

    const { approved, rejected, counts } = tallyGroup(lookups, reasonLists);
    shutterStoreRead.batchUpsertApprovedWithDates(approved);
    shutterStoreRead.batchUpsertRejectedIncremental(rejected);
    bumpReportOnRecordedDays(
      'shutterstock',
      [...approved, ...rejected].map(({ fileId }) => fileId),
    );
    const throttled = lookups.filter(({ kind }) => kind === 'throttled').length;
    return throttled * 2 > lookups.length ? { counts, end: { throttled: true } } : { counts };
  };
}

function tallyGroup(lookups: readonly Lookup[], reasonLists: ReasonLists) {
  const approved: ShutterApproval[] = [];
  const rejected: ShutterRejection[] = [];
  const outcomes = lookups.map(
    ({ id: fileId, mediaType, kind, reviewDatetime }): keyof StatusRefreshCounts => {
      const reasons = reasonLists.get(mediaType);
      if (kind === 'approved') {
        approved.push({ fileId, reviewDatetime });
      } else if (kind === 'deleted') {
        rejected.push({ fileId, detail: { reason: SHUTTERSTOCK_DELETED_REASON } });
      } else if (kind === 'rejected' && reasons) {
        const row = reasons.get(fileId);
        rejected.push({ fileId, detail: row ? rejectionDetailOf(row) : {} });
      } else {
        return kind === 'pending' ? 'inReview' : 'couldNotCheck';
      }
      return kind;
    },
  );
  return { approved, rejected, counts: countOutcomes(outcomes) };
}
