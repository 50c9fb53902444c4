import type { TrackedAgency } from '../../../common/agencies/agencies';
import { isSubmittedTo } from '../../../common/agencies/statuses';
import type { EnrichedFile } from '../../../common/library/records';
import { hasActiveSchedule, isAiBlockedFor, isForAgencies, type SchedulableFile } from './schedule-rules';
import { isFileSubmittingTo } from './work-scope';

type CountedFile = SchedulableFile & Pick<EnrichedFile, 'processingAgencies'>;

/** Something to submit, and neither submitted, nor on its way there, nor planned for later. */
function isUnsubmittedFor(file: CountedFile, agency: TrackedAgency): boolean {
  return (
    isForAgencies(file) &&
    !isSubmittedTo(file, agency) &&
    !isFileSubmittingTo(file, agency) &&
    !hasActiveSchedule(file, agency)
  );
}

export function unsubmittedFilesFor<File extends CountedFile>(
  files: readonly File[],
  agency: TrackedAgency,
): File[] {
  return files.filter((file) => isUnsubmittedFor(file, agency));
}

/** Those of the unsubmitted that the agency would take. */
export function sendableFilesFor<File extends CountedFile>(
  files: readonly File[],
  agency: TrackedAgency,
): File[] {
  return files.filter((file) => isUnsubmittedFor(file, agency) && !isAiBlockedFor(file, agency));
}
