import { join } from 'node:path';
import Database from 'better-sqlite3';
import { AGENCY_KEYS } from '../../common/agencies/agencies';
import type { MicrostockReport } from '../../common/reports/report';
import { type Finding, median, milliseconds, timed } from '../findings';
import { startServer } from '../running-server';

const SUBMISSIONS = 400_000;
/** Ten years in which every agency got photos and videos each day: the largest report there will be. */
const DAYS = 3650;
const ROUNDS = 5;

export async function reporting(folder: string): Promise<Finding[]> {
  const server = await startServer();
  const db = new Database(join(folder, 'corvalo', 'microstock.db'));
  fillAgencyTables(db);
  db.close();

  const times: number[] = [];
  const holds: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    await server.state();
    times.push(await timed(() => server.ask('GET', '/api/microstock/report?rebuild=true')));
    holds.push((await server.state()).longestHold);
  }
  const { daily }: MicrostockReport = JSON.parse(String(await server.ask('GET', '/api/microstock/report')));
  const counted = daily.reduce((sum, row) => sum + row.submitted, 0);
  if (counted !== SUBMISSIONS) throw new Error(`The report counted ${counted} submissions`);
  return [
    { what: `the request, with ${daily.length} daily rows`, value: milliseconds(median(times)) },
    { what: 'longest hold of the server', value: milliseconds(median(holds)), aim: 'under 100 ms' },
  ];
}

/** Every submission has its verdict. */
function fillAgencyTables(db: Database.Database): void {
  const time = "datetime('now', @age)";
  db.transaction(() => {
    for (const [place, agency] of AGENCY_KEYS.entries()) {
      const submit = db.prepare(
        `INSERT INTO ${agency}_submissions (file_path, status, file_id, submitted_at)
         VALUES (@path, 'submitted', @id, ${time})`,
      );
      const judge = db.prepare(
        `INSERT INTO ${agency}_approval (file_id, status, checked_at) VALUES (@id, @verdict, ${time})`,
      );
      for (let at = place; at < SUBMISSIONS; at += AGENCY_KEYS.length) {
        const row = {
          path: `/photos/${Math.floor(at / 500)}/IMG_${at}.${at % 10 === 0 ? 'mp4' : 'jpg'}`,
          id: String(100_000_000 + at),
          age: `-${Math.floor((at / SUBMISSIONS) * DAYS)} days`,
          verdict: at % 7 === 0 ? 'rejected' : 'approved',
        };
        submit.run(row);
        judge.run(row);
      }
    }
  })();
  db.pragma('wal_checkpoint(TRUNCATE)');
}
