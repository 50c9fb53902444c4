import type { Migration } from '../migrate';

export const migration069: Migration = {
  version: 69,
  description:
    'Debug logs on by default (add-make-debug-log) — debugLogs = 1, default domain filter where empty',
  up(db) {
    // The list is written out, so that this step does the same whatever domains the logger has later. Whoever
    // had debug logs on with an empty filter wanted all domains, and keeps them.
    db.exec(`
      UPDATE settings SET value = 'startup,http,db,files,jobs,ai,browser,ddns,shell,ui'
      WHERE key = 'debugLogTags' AND value = ''
        AND NOT EXISTS (SELECT 1 FROM settings WHERE key = 'debugLogs' AND value = '1');
      UPDATE settings SET value = '1' WHERE key = 'debugLogs';
    `);
  },
};
