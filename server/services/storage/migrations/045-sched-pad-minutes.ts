import type { Migration } from '../migrate';

export const migration045: Migration = {
  version: 45,
  description: "Pad hour-only scheduled_at rows to 'YYYY-MM-DD HH:MM' (append ':00')",
  up(db) {
    // Due rows are found by comparing text, which only works while every value has the same length.
    db.exec(`
      UPDATE scheduled_submissions SET scheduled_at = scheduled_at || ':00'
      WHERE length(scheduled_at) = length('YYYY-MM-DD HH')
    `);
  },
};
