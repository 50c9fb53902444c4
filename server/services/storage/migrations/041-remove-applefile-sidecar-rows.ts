import type { Migration } from '../migrate';

const PATH_COLUMNS: [table: string, pathColumn: string][] = [
  ['image_metadata', 'file_path'],
  ['thumbnails', 'source_path'],
  ['adobe_submissions', 'file_path'],
  ['shutter_submissions', 'file_path'],
  ['getty_submissions', 'file_path'],
];

export const migration041: Migration = {
  version: 41,
  description:
    'Delete macOS AppleDouble sidecar rows (._*) from image_metadata, thumbnails, and adobe/shutter/getty submissions tables',
  up(db) {
    for (const [table, column] of PATH_COLUMNS) {
      // An underscore that is not escaped stands for any character.
      db.exec(String.raw`
        DELETE FROM ${table}
        WHERE ${column} LIKE '%/.!_%' ESCAPE '!'
          OR ${column} LIKE '%\.!_%' ESCAPE '!'
          OR ${column} LIKE '.!_%' ESCAPE '!'
      `);
    }
  },
};
