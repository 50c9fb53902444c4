import type { Migration } from '../migrate';

export const migration070: Migration = {
  version: 70,
  description: 'Widen untracked_uploads.agency CHECK to FTP destination keys (ftp:<id>)',
  up(db) {
    // A destination key is "ftp:" and ten lower-case letters or digits. GLOB, unlike LIKE, minds the case.
    db.exec(`
      CREATE TABLE untracked_uploads_new (
        file_path TEXT NOT NULL COLLATE NOCASE,
        agency TEXT NOT NULL CHECK (
          agency IN ('pond5', 'dreamstime', 'depositphotos')
          OR (
            agency GLOB 'ftp:*'
            AND length(agency) = 14
            AND substr(agency, 5) NOT GLOB '*[^a-z0-9]*'
          )
        ),
        source TEXT NOT NULL CHECK (source IN ('run', 'manual')),
        uploaded_at INTEGER NOT NULL,
        PRIMARY KEY (file_path, agency)
      );
      INSERT INTO untracked_uploads_new (file_path, agency, source, uploaded_at)
      SELECT file_path, agency, source, uploaded_at FROM untracked_uploads;
      DROP TABLE untracked_uploads;
      ALTER TABLE untracked_uploads_new RENAME TO untracked_uploads;
    `);
  },
};
