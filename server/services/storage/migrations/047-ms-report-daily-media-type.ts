import type { Migration } from '../migrate';

export const migration047: Migration = {
  version: 47,
  description: 'Widen ms_report_daily primary key to (agency, day, media_type); rebuild repopulates',
  up(db) {
    // The old counts do not say whether they stood for photos or videos, so none is carried over; the report
    // derives them again from the agency tables.
    db.exec(`
      CREATE TABLE ms_report_daily_new (
        agency TEXT NOT NULL,
        day TEXT NOT NULL,
        media_type TEXT NOT NULL,
        submitted INTEGER NOT NULL DEFAULT 0,
        approved INTEGER NOT NULL DEFAULT 0,
        rejected INTEGER NOT NULL DEFAULT 0,
        PRIMARY KEY (agency, day, media_type)
      );
      DROP TABLE ms_report_daily;
      ALTER TABLE ms_report_daily_new RENAME TO ms_report_daily;
    `);
  },
};
