import { Square } from 'lucide-react';
import { type ReactElement, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { TrackedAgency } from '../../../../common/agencies/agencies';
import type { GettyBatchPageCount } from '../../../../common/agencies/approvals';
import { fetchBatchPageCount } from '../../../lib/agencies/statuses/approvals';
import { useIsStepRunning } from '../../../lib/client/jobs-store';
import { useSettings } from '../../../lib/settings/settings';
import { notify } from '../../../lib/shell/toast';
import { useApprovalCheck } from '../../../processing/approvals/approval-check';
import {
  DEFAULT_RANGE_VALUES,
  pagesWithNewReviews,
  rangesFromValues,
} from '../../../processing/approvals/ranges';
import { atFirstUse } from '../../common/at-first-use';
import { GuardedButton } from '../../common/GuardedButton';
import { cn } from '../../ui/cn';
import { operate } from '../operate-state';

const RangeDialog = atFirstUse(async () => (await import('./ApprovalRangeDialog')).ApprovalRangeDialog);
const PagesDialog = atFirstUse(async () => (await import('./GettyPagesDialog')).GettyPagesDialog);

interface CheckApprovalButtonProps {
  agency: TrackedAgency;
  className?: string;
}

/** Starts the check of an agency's verdicts, and stops it. */
export function CheckApprovalButton({ agency, className }: CheckApprovalButtonProps): ReactElement {
  const { t } = useTranslation('operate');
  const check = useApprovalCheck(agency);
  const isMuted = useIsStepRunning(agency);
  const skipsDialog = useSettings().settings.approvalSkipPageDialog === 'true';
  const [isLoading, setLoading] = useState(false);
  const [dialog, setDialog] = useState<'ranges' | GettyBatchPageCount>();
  const isRunning = check.state.running && !isMuted;
  const close = () => setDialog(undefined);

  const checkGetty = async () => {
    setLoading(true);
    const overview = await fetchBatchPageCount().catch(() => undefined);
    setLoading(false);
    if (!skipsDialog) return overview ? setDialog(overview) : check.start();
    if (!overview) return notify.error(t('approval.pageListUnavailable'));
    const wanted = pagesWithNewReviews(overview.pageSummaries);
    return wanted.length > 0 ? check.start(wanted) : notify.info(t('approval.allSynced'));
  };

  const press = () => {
    if (isRunning) return check.stop();
    // The answer stands there.
    operate.set({ subTab: 'approval' });
    if (agency === 'getty') return checkGetty();
    return skipsDialog ? check.startMultiFetch(rangesFromValues(DEFAULT_RANGE_VALUES)) : setDialog('ranges');
  };

  const label = isRunning ? 'approval.fetching' : isLoading ? 'approval.loading' : 'approval.checkApproval';
  return (
    <>
      <GuardedButton
        variant={isRunning ? 'destructive' : 'secondary'}
        className={cn('text-xs', className)}
        busy={isLoading}
        disabled={isMuted}
        title={isMuted ? t('submission:actionButtonMutedTooltip') : undefined}
        onClick={() => void press()}
      >
        {isRunning && <Square aria-hidden className="size-2.5 fill-current" />}
        <span className="truncate">{t(isMuted ? 'submission:actionButtonMutedLabel' : label)}</span>
      </GuardedButton>
      {dialog === 'ranges' && <RangeDialog agency={agency} onFetch={check.startMultiFetch} onClose={close} />}
      {typeof dialog === 'object' && <PagesDialog overview={dialog} onFetch={check.start} onClose={close} />}
    </>
  );
}
