import { expect, onTestFinished, test } from 'vitest';
import { openMemoryDatabase } from '../../../../tests/memory-database';
import { repointFileUpdates } from '../../metadata/embedded/file-updates';
import { repointWorkspaces } from '../../sources/workspaces';
import { closeDatabase } from '../../storage/database';
import { repointFileNotes } from '../../storage/file-notes';
import { repointAutoSubmitMarks } from './auto-submit-marks';
import { FOLDER_PATH_TABLES } from './path-tables';
import { repointHistory } from './rekey-history';
import { repointJobs } from './rekey-jobs';
import { repointWatchMarks } from './watch-marks';

/** Who lets them follow what moves, besides the rows of `FOLDER_PATH_TABLES`. */
const MOVERS: [mover: (...args: never[]) => unknown, ...columns: string[]][] = [
  [repointJobs, 'jobs.folder', 'job_steps.files'],
  [repointHistory, 'submission_history.folder', 'submission_history.failed_files'],
  [repointHistory, 'submission_history.deferred_files', 'submission_history.failure_reasons'],
  [repointWorkspaces, 'workspaces.path'],
  [repointFileNotes, 'settings.value'],
  [repointFileUpdates, 'settings.value'],
  [repointWatchMarks, 'settings.value'],
  [repointAutoSubmitMarks, 'settings.value'],
];

const STAYING = {
  'in the data folder': [
    'thumbnails.thumb_path',
    'models.folder_name',
    'models.profile_image',
    'models.signature_path',
    'model_releases.file_name',
  ],
  'what the portal calls it': ['getty_approval.file_name'],
  'shown while the step runs': ['job_steps.current_file'],
  'of deleted files': ['deleted_submissions.file_path'],
  'read by no one': ['submission_status_old.file_path'],
};

const NO_PATHS = ['file_id', 'ms_file_id', 'file_mtime', 'file_count', 'total_files'];

/** They hold paths, and their names do not tell. */
const OTHER_NAMES = ['failure_reasons', 'settings.value'];

test('whatever names a file or folder has someone who lets it follow', () => {
  const db = openMemoryDatabase();
  onTestFinished(closeDatabase);
  const columns = db
    .prepare<[], [table: string, column: string]>(
      `SELECT tables.name, columns.name FROM sqlite_master AS tables, pragma_table_info(tables.name) AS columns
       WHERE tables.type = 'table'`,
    )
    .raw()
    .all()
    .filter(([, column]) => !NO_PATHS.includes(column))
    .map((names) => names.join('.'))
    .filter(
      (name) => /\..*(path|file|folder)/.test(name) || OTHER_NAMES.some((other) => name.endsWith(other)),
    );
  const listed = [
    ...FOLDER_PATH_TABLES.map(({ name, column }) => `${name}.${column}`),
    ...MOVERS.flatMap(([, ...moved]) => moved),
    ...Object.values(STAYING).flat(),
  ];
  expect(columns.sort()).toEqual([...new Set(listed)].sort());
});
