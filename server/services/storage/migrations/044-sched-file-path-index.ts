import type { Migration } from '../migrate';

export const migration044: Migration = {
  version: 44,
  description: 'Add idx_sched_file_path_status + idx_sched_agency_status for scheduled-state lookups',
  up(db) {
    db.exec(`
      CREATE INDEX IF NOT EXISTS idx_sched_file_path_status ON scheduled_submissions (file_path, status);
      CREATE INDEX IF NOT EXISTS idx_sched_agency_status ON scheduled_submissions (agency, status);
    `);
  },
};
