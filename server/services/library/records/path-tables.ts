/**
 * The tables that name files or folders by their paths. What one of them holds must follow what it names. Who moves
 * what other columns hold is listed in the test.
 */
export interface PathTable {
  name: string;
  column: string;
  /** One row for each file and agency, instead of one for each file. */
  perAgency?: true;
  /** Names folders; rows of single files are found in another way, if there are any. */
  namesFolders?: true;
  /** Many rows may share one path, so none ever stands in another's way. */
  sharesPaths?: true;
}

/** Names a file by its folder and its name. */
export const QUEUE_TABLE = 'ms_submission_queue';

export const FOLDER_PATH_TABLES: readonly PathTable[] = [
  { name: 'image_metadata', column: 'file_path' },
  { name: 'thumbnails', column: 'source_path' },
  { name: 'adobe_submissions', column: 'file_path' },
  { name: 'shutter_submissions', column: 'file_path' },
  { name: 'getty_submissions', column: 'file_path' },
  { name: 'scheduled_submissions', column: 'file_path', perAgency: true },
  { name: 'untracked_uploads', column: 'file_path', perAgency: true },
  { name: 'folder_flags', column: 'folder_path', namesFolders: true },
  { name: QUEUE_TABLE, column: 'folder', namesFolders: true, sharesPaths: true },
];

export const FILE_PATH_TABLES = FOLDER_PATH_TABLES.filter((table) => !table.namesFolders);

/**
 * Pictures larger than the grid's are stored under the path of their file, "::" and their size. ";" is the
 * character after ":", so this range holds all of them.
 */
export const LARGE_THUMBNAILS = "source_path > @filePath || '::' AND source_path < @filePath || ':;'";
