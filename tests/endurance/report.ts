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

/** Prints the figures after the program's last end. Tells whether all is well. */
export async function report(scene: Scene, writer: Writer, { played, files, schedules }: Ending) {
  const { world, program, library, receivers } = scene;
  let faults = 0;
  const tell = (what: string, names: readonly string[]) =>
    console.log(`  ${what}: ${names.length}${names.length > 0 ? ` (${names.join(', ')})` : ''}`);
  const fault = (what: string, names: readonly string[]) => {
    faults += names.length;
    tell(what, names);
  };

  console.log(`\nPlayed, with ${played.filter((hurt) => hurt.startsWith('kill')).length} kills`);
  printCounts(played);
  console.log('Schedule rows');
  printCounts(schedules.map(({ status }) => status));

  for (const [name, receiver] of Object.entries(receivers)) {
    const rows = schedules.filter(({ agency }) => agency === name);
    const { sent, verdicts, ...lists } = audit(receiver, files, rows);
    console.log(`${name}: ${sent.length} of ${files.length} files sent, ${verdicts} verdicts read`);
    for (const [what, names] of Object.entries(lists.faults)) fault(what, names);
    for (const [what, names] of Object.entries(lists.remarks)) if (names.length > 0) tell(what, names);
    // A run in which nothing went has proved nothing.
    if (sent.length === 0) faults++;
  }

  for (const { name, path } of files.filter(({ name }) => extname(name) === '.jpg'))
    writer.check(name, (await getExifTool().read(path)).Title ?? '', 'the file');
  await shutdownExifTool();
  const soundness = initDatabase().pragma('integrity_check', { simple: true });
  closeDatabase();
  const { found, searched } = await findSecrets(world);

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
  return faults === 0;
}

function printCounts(names: readonly string[]): void {
  for (const name of new Set(names.toSorted()))
    console.log(`  ${names.filter((other) => other === name).length} ${name}`);
}
