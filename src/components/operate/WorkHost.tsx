import type { ReactElement } from 'react';
import { useWork } from '../../processing/use-work';
import { AiProcessPanel } from '../ai/AiProcessPanel';
import { AiReadiness } from '../ai/setup/AiReadiness';
import { SCHEDULE_RUNNER_ENV } from '../schedule/runner-env';
import { ScheduleHost } from '../schedule/ScheduleHost';
import { HumanCheckDialog } from '../submit/HumanCheckDialog';
import { SubmitHost } from '../submit/SubmitHost';
import { useScreen } from '../workspace/state/screen-state';
import { FolderStatusRefreshConfirm } from './approvals/StatusRefresh';
import { CloseDialogs } from './closing/CloseDialogs';
import { ResumeJobsDialog } from './closing/ResumeJobsDialog';

/** Runs the page's work and shows its questions. Every layout renders it once. */
export function WorkHost(): ReactElement {
  const { interrupted } = useWork(useScreen('selectedFolder'), SCHEDULE_RUNNER_ENV);
  return (
    <>
      <ResumeJobsDialog {...interrupted} />
      <AiReadiness />
      <AiProcessPanel />
      <SubmitHost />
      <ScheduleHost />
      <FolderStatusRefreshConfirm />
      <HumanCheckDialog />
      <CloseDialogs />
    </>
  );
}
