import type { Migration } from '../migrate';

export const migration005: Migration = {
  version: 5,
  description: 'Clear cached country for geo-rev re-parse',
  up(db) {
    // A modification time of 0 marks a row stale: the file is read again when it is next needed.
    db.exec("UPDATE image_metadata SET country = '', file_mtime = 0");
  },
};
