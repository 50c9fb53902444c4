import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import sharp from 'sharp';
import { type Finding, median, milliseconds, timed } from '../findings';
import { type BenchServer, startServer } from '../running-server';

const FOLDERS = 1000;
const FILES_IN_EACH = 100;
const ROUNDS = 4;
/** For so long the disk must be quiet before the server looks at new files. */
const SETTLING_MS = 5000;
const CALM_MS = 5000;
const PATIENCE_MS = 60_000;

export async function watching(folder: string): Promise<Finding[]> {
  // The index takes only files that are pictures.
  const photo = await sharp({ create: { width: 8, height: 8, channels: 3, background: 'teal' } })
    .jpeg()
    .toBuffer();
  const tree = join(folder, 'Tree');
  const folderAt = (at: number) => join(tree, `Shoot ${at}`);
  for (let at = 0; at < FOLDERS; at++) {
    mkdirSync(folderAt(at), { recursive: true });
    for (let file = 0; file < FILES_IN_EACH; file++) writeFileSync(join(folderAt(at), `${file}.jpg`), photo);
  }
  const server = await startServer();
  await sleep(CALM_MS);
  const { memory: before } = await server.state();
  await server.ask('POST', '/api/workspaces', { path: tree });
  // The watch begins a moment later. Meanwhile, and during all that follows, the server reads what was there before.
  await sleep(CALM_MS);

  const times: number[] = [];
  for (let round = 0; round <= ROUNDS; round++) {
    const name = `new-${round}.jpg`;
    writeFileSync(join(folderAt(round * 100), name), photo);
    times.push((await timed(() => untilKnown(server, name))) - SETTLING_MS);
  }
  const { memory } = await server.state();
  return [
    {
      what: 'until a new file is known, beyond the settling time',
      value: milliseconds(median(times.slice(1))),
      aim: 'under 1 s',
    },
    { what: 'memory of the server while it reads the tree', value: megabytes(memory) },
    { what: 'memory of the idle server without it', value: megabytes(before) },
  ];
}

async function untilKnown(server: BenchServer, name: string): Promise<void> {
  const giveUpAt = Date.now() + PATIENCE_MS;
  while (!(await server.ask('GET', `/api/search?q=${name}`)).includes(name)) {
    if (Date.now() > giveUpAt) throw new Error(`The server did not notice ${name}`);
    await sleep(10);
  }
}

function megabytes(bytes: number): string {
  return `${Math.round(bytes / 2 ** 20)} MB`;
}
