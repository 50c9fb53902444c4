import { errorText } from '../../../lib/error-text';
import type { VerdictReaders } from '../../core/verdict-readers';
import { gettyCookie, readRenewing } from './api-client';
import { checkGettyApproval } from './approval-check';
import { fetchGettyBatchPageCount } from './batch-listing';
import { gettyRefresher } from './status-refresh';

export const verdicts: VerdictReaders = {
  check: checkGettyApproval,
  batchOverview: () =>
    gettyCookie('batch-page-count').then(
      (cookie) => readRenewing('batch-page-count', { cookie }, fetchGettyBatchPageCount),
      (error: unknown) => ({ signInError: errorText(error) }),
    ),
  refresher: gettyRefresher,
};
