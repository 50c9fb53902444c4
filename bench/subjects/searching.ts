import { join } from 'node:path';
import Database from 'better-sqlite3';
import { type Finding, median, milliseconds, sideBySide, timed } from '../findings';
import { startServer } from '../running-server';

const FILES = 500_000;
/** One file in a hundred has it. */
const WORD = 'heron';
const WORDS = 'river sky bird morning light wild nature water reed quiet mist green bank stone wing'.split(
  ' ',
);

export async function searching(folder: string): Promise<Finding[]> {
  const server = await startServer();
  const db = new Database(join(folder, 'corvalo', 'microstock.db'));
  fillIndex(db);

  const holds: number[] = [];
  const search = async () => {
    await server.state();
    const time = await timed(() => server.ask('POST', '/api/search/list', { query: WORD }));
    holds.push((await server.state()).longestHold);
    return time;
  };
  const columns = ['file_path', 'keywords', 'title', 'description'];
  const count = db.prepare(
    `SELECT count(*) FROM image_metadata WHERE ${columns.map((column) => `${column} LIKE @word`).join(' OR ')}`,
  );
  const findings = await sideBySide(
    { what: 'the search over HTTP', run: search },
    { what: 'the bare SQL count', run: () => timed(async () => count.get({ word: `%${WORD}%` })) },
    { rounds: 7, aim: 'at most 1.5' },
  );
  db.close();
  return [...findings, { what: 'longest hold of the server', value: milliseconds(median(holds)) }];
}

function fillIndex(db: Database.Database): void {
  const insert = db.prepare(
    'INSERT INTO image_metadata (file_path, file_mtime, title, description, keywords) VALUES (?, ?, ?, ?, ?)',
  );
  db.transaction(() => {
    for (let at = 0; at < FILES; at++) {
      const words = Array.from({ length: 30 }, (_, word) => `${WORDS[(at + word) % WORDS.length]} ${word}`);
      if (at % 100 === 0) words.push(WORD);
      const path = `/photos/${Math.floor(at / 500)}/IMG_${at}.jpg`;
      const title = `A ${words[0]} and a ${words[1]} by the water`;
      insert.run(path, at, title, `${title}, seen early in the year`, JSON.stringify(words));
    }
  })();
  db.pragma('wal_checkpoint(TRUNCATE)');
}
