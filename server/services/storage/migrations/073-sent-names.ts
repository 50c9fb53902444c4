import type { Migration } from '../migrate';
import { addMissingColumn } from './add-missing-column';

export const migration073: Migration = {
  version: 73,
  description: 'Keep the name under which a run has sent a file',
  up(db) {
    addMissingColumn(db, 'untracked_uploads', 'sent_as', 'TEXT');
  },
};
