import type { Migration } from '../migrate';
import { addMissingColumn } from './add-missing-column';

export const migration075: Migration = {
  version: 75,
  description: "Keep the size of a file's copy at the user's own server",
  up(db) {
    addMissingColumn(db, 'untracked_uploads', 'sent_size', 'INTEGER');
  },
};
