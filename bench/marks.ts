import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { AGENCY_KEYS } from '../common/agencies/agencies';
import type { FolderContents } from '../common/library/records';
import { normalizePath } from '../common/paths';
import type { BenchServer } from './running-server';

/** Gives every photo a status at each agency: a third await their verdict, a third are approved, a third rejected. */
export async function markEveryPhoto(server: BenchServer, home: string, photos: string): Promise<void> {
  const names = readdirSync(photos);
  const db = new Database(join(home, 'corvalo', 'microstock.db'));
  db.transaction(() => {
    for (const [place, agency] of AGENCY_KEYS.entries()) {
      const submit = db.prepare(
        `INSERT INTO ${agency}_submissions (file_path, status, file_id, submitted_at)
         VALUES (?, 'submitted', ?, datetime('now'))`,
      );
      const judge = db.prepare(`INSERT INTO ${agency}_approval (file_id, status) VALUES (?, ?)`);
      for (const [at, name] of names.entries()) {
        const id = String(100_000_000 + at);
        const verdict = [null, 'approved', 'rejected'][(at + place) % 3];
        submit.run(normalizePath(join(photos, name)), id);
        if (verdict) judge.run(id, verdict);
      }
    }
  })();
  db.pragma('wal_checkpoint(TRUNCATE)');
  db.close();

  const listing = await server.ask('GET', `/api/folders?${new URLSearchParams({ path: photos })}`);
  const { files }: FolderContents = JSON.parse(String(listing));
  const marked = files.filter((file) => file.adobeStatus && file.shutterstockStatus && file.gettyStatus);
  if (marked.length < names.length) throw new Error(`The listing shows marks on ${marked.length} photos`);
}
