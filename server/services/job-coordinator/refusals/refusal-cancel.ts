import { groupBy } from '../../../../common/group-by';
import type { JobStep, TaskType } from '../../../../common/jobs/jobs';
import type { ScheduleKey } from '../../../../common/jobs/schedule';
import { submitFileKey } from '../../../../common/jobs/submit-file-key';
import { normalizePath } from '../../../../common/paths';
import { submittedAmong } from '../../schedule/already-submitted';
import { writeJobOutcome } from '../../schedule/scheduled-submissions';
import { isVideoFile } from '../../sources/scanner';
import { prepared } from '../../storage/database';
import { showFailedStep } from '../queue-bridge/step-tasks';
import { emitStepEnd } from '../step-events';
import { getAllActiveSteps, getJob, inTransaction, updateStepStatus } from '../store';
import type { PortalRefusal } from './portal-refusal-latch';

/**
 * Ends the agency's queued steps that would meet the same refusal. No page shows a card for jobs that are held back, so
 * nobody would learn why they have ended. They meet the refusal themselves if the user lets them go on.
 */
export function cancelQueuedSubmitSteps(
  agency: TaskType,
  { message, at, mediaType }: PortalRefusal,
  heldBack: ReadonlySet<string>,
): void {
  const isRefused = (file: string) => !mediaType || isVideoFile(file) === (mediaType === 'video');
  const steps = getAllActiveSteps().filter(
    ({ jobId, type, status, createdAt, files }) =>
      type === agency &&
      status === 'queued' &&
      createdAt <= at &&
      files.some(isRefused) &&
      !heldBack.has(jobId),
  );
  inTransaction(() => {
    for (const step of steps) {
      updateStepStatus(step.id, 'error', message);
      resolveScheduleRows(step, message);
    }
  });
  for (const step of steps) {
    showFailedStep(step, getJob(step.jobId)!, 'error');
    emitStepEnd(step, { status: 'error', error: message });
  }
}

function resolveScheduleRows({ jobId, type, files }: JobStep, message: string): void {
  const folder = getJob(jobId)?.folder ?? '';
  const keys = new Set(files.map((file) => submitFileKey(folder, file)));
  const rows = prepared<ScheduleKey>(
    "SELECT file_path AS filePath, agency FROM scheduled_submissions WHERE job_id = ? AND status = 'firing'",
  )
    .all(jobId)
    .filter(({ filePath }) => keys.has(normalizePath(filePath)));
  const submitted = new Set(
    submittedAmong(
      type,
      rows.map(({ filePath }) => filePath),
    ),
  );
  const byMessage = groupBy(rows, ({ filePath }) => (submitted.has(filePath) ? null : message));
  for (const [text, alike] of byMessage) writeJobOutcome(jobId, alike, text);
}
