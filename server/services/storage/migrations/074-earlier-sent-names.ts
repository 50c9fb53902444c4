import type { Migration } from '../migrate';

export const migration074: Migration = {
  version: 74,
  description: 'Give earlier uploads the name that the file has now, before its next rename',
  up(db) {
    db.exec('UPDATE untracked_uploads SET sent_as = file_path WHERE sent_as IS NULL');
  },
};
