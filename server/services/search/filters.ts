import type { TrackedAgency } from '../../../common/agencies/agencies';
import { TRACKED_AGENCIES } from '../../../common/agencies/agencies';
import type { AdvancedSearchListRequest, SubmissionFilter } from '../../../common/library/search';
import { normalizePath } from '../../../common/paths';
import { SQL_SUBMITTED_STATUSES } from '../status-controller/statuses/status-rank';
import { folderBounds } from '../storage/stored-paths';
import { allOf, anyOf, type Condition } from './conditions';

/** The filters of Advanced Search, as conditions on a row of `image_metadata`. */

/** More folders than this are no condition: SQLite takes only so many values, and tries each on every row. */
const MOST_FOLDERS_IN_SQL = 200;

/** The folders that are searched; nothing when it is all of them, or when `buildFolderTest` sees to them. */
export function buildFolderScope(request: AdvancedSearchListRequest): Condition | undefined {
  const { folderPaths, folder, includeSubfolders } = request;
  if (folderPaths && folderPaths.length > MOST_FOLDERS_IN_SQL) return undefined;
  if (folderPaths) return anyOf(folderPaths.map((path) => buildFolderClause(path, true)));
  return folder ? buildFolderClause(folder, includeSubfolders) : undefined;
}

/** Whether a file lies in one of the searched folders, as far as `buildFolderScope` leaves that open. */
export function buildFolderTest({ folderPaths }: AdvancedSearchListRequest): (path: string) => boolean {
  if (!folderPaths || folderPaths.length <= MOST_FOLDERS_IN_SQL) return () => true;
  const folders = new Set(folderPaths.map((folder) => normalizePath(folder).replace(/\/$/, '')));
  return (path) => {
    const key = normalizePath(path);
    for (let end = key.indexOf('/'); end >= 0; end = key.indexOf('/', end + 1)) {
      if (folders.has(key.slice(0, end))) return true;
    }
    return false;
  };
}

/** The index may hold a path in either separator form. Plain ranges are served by the index of the column. */
function buildFolderClause(folder: string, includeSubfolders: boolean): Condition {
  const { slashForm, slashEnd, backslashForm, backslashEnd } = folderBounds(folder);
  const under = (prefix: string, end: string, separator: string): Condition => {
    const range: Condition = { sql: '(file_path > ? AND file_path < ?)', values: [prefix, end] };
    if (includeSubfolders) return range;
    const direct: Condition = {
      sql: 'instr(substr(file_path, length(?) + 1), ?) = 0',
      values: [prefix, separator],
    };
    return allOf([range, direct]);
  };
  return anyOf([under(slashForm, slashEnd, '/'), under(backslashForm, backslashEnd, '\\')]);
}

/** What is asked of the file's submissions. The schedule filter looks after the agency itself. */
export function buildAgencyConditions(request: AdvancedSearchListRequest): Condition[] {
  const { agency, status, scheduled } = request;
  if (status) return [buildStatusClause(status, agency)];
  return agency && !scheduled ? [buildAgencyClause(agency)] : [];
}

function buildAgencyClause(agency: TrackedAgency): Condition {
  return submissionWhere(agency, '1');
}

function buildStatusClause(status: SubmissionFilter, agency: TrackedAgency | null): Condition {
  const agencies = agency ? [agency] : TRACKED_AGENCIES;
  if (status === 'none') return not(anyOf(agencies.map(buildAgencyClause)));
  const test = SUBMISSION_TESTS.get(status);
  if (!test) throw new Error(`Unknown MS STATUS filter: ${status}`);
  return anyOf(agencies.map((each) => submissionWhere(each, test(AGENCY_TABLES[each].approval))));
}

export function buildScheduleClause(
  scheduled: 'scheduled' | 'unscheduled',
  agency: TrackedAgency | null,
): Condition {
  const isScheduled: Condition = {
    sql: `EXISTS (SELECT 1 FROM scheduled_submissions AS schedule
      WHERE schedule.file_path = image_metadata.file_path AND schedule.status IN (${ACTIVE_SCHEDULE_STATUSES})
      ${agency ? 'AND schedule.agency = ?' : ''})`,
    values: agency ? [agency] : [],
  };
  return scheduled === 'scheduled' ? isScheduled : not(isScheduled);
}

/** Only a rough test, which needs no look into the keywords; what may be submitted is decided elsewhere. */
export function buildMetaStatusClause(metaStatus: 'ready' | 'incomplete'): Condition {
  const isReady: Condition = { sql: "(title <> '' AND keywords NOT IN ('', '[]'))", values: [] };
  return metaStatus === 'ready' ? isReady : not(isReady);
}

const AGENCY_TABLES: Record<TrackedAgency, { submissions: string; approval: string }> = {
  adobe: { submissions: 'adobe_submissions', approval: 'adobe_approval' },
  shutterstock: { submissions: 'shutter_submissions', approval: 'shutter_approval' },
  getty: { submissions: 'getty_submissions', approval: 'getty_approval' },
};

const ACTIVE_SCHEDULE_STATUSES = "'pending', 'firing', 'snoozed'";

const wasSubmitted = `submission.status IN ${SQL_SUBMITTED_STATUSES}`;
const hasVerdict = (verdict: string) => (approvals: string) =>
  `EXISTS (SELECT 1 FROM ${approvals} AS approval
    WHERE approval.file_id = submission.file_id AND approval.status = '${verdict}')`;

/** Tests of a submission, given the table of the agency's verdicts. */
const SUBMISSION_TESTS = new Map<SubmissionFilter, (approvals: string) => string>([
  ['submitted', () => wasSubmitted],
  [
    'submittedNoId',
    () => `${wasSubmitted} AND trim(ifnull(submission.file_id, ''), ' ' || char(9, 10, 13)) = ''`,
  ],
  ['approved', hasVerdict('approved')],
  ['rejected', hasVerdict('rejected')],
]);

function submissionWhere(agency: TrackedAgency, test: string): Condition {
  return {
    sql: `EXISTS (SELECT 1 FROM ${AGENCY_TABLES[agency].submissions} AS submission
      WHERE submission.file_path = image_metadata.file_path AND ${test})`,
    values: [],
  };
}

function not({ sql, values }: Condition): Condition {
  return { sql: `NOT (${sql})`, values };
}
