import { extname } from 'node:path';
import type { ScheduledSubmission } from '../../common/jobs/schedule';
import type { EnrichedFile } from '../../common/library/records';
import { getExifTool, shutdownExifTool } from '../../server/services/media/exiftool-client';
import { closeDatabase, initDatabase } from '../../server/services/storage/database';
import { audit } from './audit';
import type { Scene } from './hurts';
import { findSecrets } from './secrets';
import type { Writer } from './writer';

export interface Ending {
  played: string[];
  /** As the program last showed them. */
  files: EnrichedFile[];
  schedules: ScheduledSubmission[];
}

const FULL_RUN_KILLS = 50;
const HURTS = ['kill', 'line cut', 'drive pulled', 'sign-in window closed', 'second page', 'waiting files'];

/** Prints the figures after the program's last end. Tells whether all is well. */
export async function report(scene: Scene, writer: Writer, { played, files, schedules }: Ending) {
  const { world, program, library, receivers, sender } = scene;
  let faults = 0;
  const tell = (what: string, names: readonly string[]) =>
    console.log(`  ${what}: ${names.length}${names.length > 0 ? ` (${names.join(', ')})` : ''}`);
  const fault = (what: string, names: readonly string[]) => {
    faults += names.length;
    tell(what, names);
  };

  const kills = played.filter((hurt) => hurt.startsWith('kill')).length;
  console.log(`\nPlayed, with ${kills} kills`);
  printCounts(played);
  console.log('Schedule rows');
  printCounts(schedules.map(({ status }) => status));

  for (const [name, receiver] of Object.entries(receivers)) {
    const rows = schedules.filter(({ agency }) => agency === name);
    const { sent, verdicts, ...lists } = audit(receiver, files, rows);
    console.log(`${name}: ${sent.length} of ${files.length} files sent, ${verdicts} verdicts read`);
    for (const [what, names] of Object.entries(lists.faults)) fault(what, names);
    for (const [what, names] of Object.entries(lists.remarks)) if (names.length > 0) tell(what, names);
    const unsent = [...lists.faults['never sent'], ...lists.remarks['sent, not shown so']];
    for (const file of unsent) console.log(`    ${file}: ${sender.reasons.of(name, file)}`);
  }

  for (const { name, path } of files.filter(({ name }) => extname(name) === '.jpg')) {
    const { Title: title = '', Description: description = '', Subject = [] } = await getExifTool().read(path);
    writer.check(name, { title, description, keywords: [Subject].flat() }, 'the file');
  }
  await shutdownExifTool();
  const db = initDatabase();
  const soundness = db.pragma('integrity_check', { simple: true });
  const runLogs = db.prepare('SELECT log, error FROM submission_history').raw().all().join('\n');
  closeDatabase();
  const { found, searched, recordings } = await findSecrets(world, runLogs);

  console.log(
    `${writer.acknowledged} texts acknowledged; Ollama started ${world.ollama.starts().length} times`,
  );
  console.log(`Searched for ${searched}`);
  fault('texts lost', writer.lost);
  fault(
    'files lost or added',
    files.length === library.count() ? [] : [`${files.length} of ${library.count()}`],
  );
  fault('damage to the database', soundness === 'ok' ? [] : [`${soundness}`]);
  fault('crashes', program.crashes);
  fault('processes left', program.leftovers);
  fault('secrets found', found);

  const chances = { 'a text': writer.acknowledged, 'a recording': recordings, ...program.running };
  console.log(
    `Ends that met ${Object.entries(program.running)
      .map(([what, count]) => `${what}: ${count}`)
      .join('; ')}`,
  );
  const untried = [
    ...Object.entries(chances).flatMap(([what, count]) => (count === 0 ? what : [])),
    ...HURTS.filter((kind) => !played.some((hurt) => hurt.startsWith(kind))),
  ];
  // A short run cannot get to everything.
  (kills >= FULL_RUN_KILLS ? fault : tell)('never tried', untried);
  return faults === 0;
}

function printCounts(names: readonly string[]): void {
  for (const name of new Set(names.toSorted()))
    console.log(`  ${names.filter((other) => other === name).length} ${name}`);
}
