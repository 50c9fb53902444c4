import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { inflateRawSync } from 'node:zlib';
import { buildDebugLogZip } from '../../server/lib/logger/debug-log-export';
import { resolveLogDir } from '../../server/lib/logger/log-files';
import { agencyRecordingsDir } from '../../server/submission/recorder/gate';
import { PORTALS, type Portal } from './sign-in';
import type { World } from './world';

/** Shorter cookies are switches, such as a language. */
const SHORTEST_SECRET = 12;

/** Looks for every password, key, cookie and token of the run in all that a user might hand to somebody. */
export async function findSecrets(world: World, runLogs: string) {
  const { adobe, shutterstock, depositphotos } = world;
  const visits = (Object.keys(PORTALS) as Portal[]).flatMap((portal) => world[portal].requests());
  const secrets = new Set(
    [
      ...[world.sftp, adobe.sftp, shutterstock.ftp, depositphotos.ftp, world.dreamstime].map(
        ({ login }) => login.password,
      ),
      adobe.state.account.password,
      world.getty.state.account.password,
      world.model.state.apiKey,
      depositphotos.state.token,
      ...visits.flatMap(({ cookies, headers }) => [
        ...Object.values(cookies),
        headers['csrf-token'],
        headers.authorization,
      ]),
    ].filter((value): value is string => typeof value === 'string' && value.length >= SHORTEST_SECRET),
  );
  const recordings = filesIn(agencyRecordingsDir());
  const files = [join(world.folder, 'console.txt'), ...filesIn(resolveLogDir()), ...recordings];
  const texts = new Map(files.map((file) => [file, readFileSync(file, 'utf8')]));
  texts.set('the logs of the history', runLogs);
  texts.set('the debug export', unpacked(await buildDebugLogZip({ days: 3, now: new Date(), readme: '' })));

  const found = [...texts].flatMap(([place, text]) =>
    [...secrets]
      .filter((secret) => spellingsOf(secret).some((it) => text.includes(it)))
      .map((secret) => `${secret} in ${place}`),
  );
  const kilobytes = Math.round([...texts.values()].reduce((sum, { length }) => sum + length, 0) / 1000);
  const searched = `${secrets.size} secrets in ${kilobytes} KB of logs, export and ${recordings.length} recordings`;
  return { found, searched, recordings: recordings.length };
}

/** In an address, in JSON, and in a header of its own. */
function spellingsOf(secret: string): string[] {
  const base64 = Buffer.from(secret).toString('base64').replace(/=+$/, '');
  return [secret, encodeURIComponent(secret), JSON.stringify(secret).slice(1, -1), base64];
}

function filesIn(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name));
}

/** The texts of a zip whose headers tell their sizes. */
function unpacked(zip: Buffer): string {
  const texts: string[] = [];
  for (let at = 0; zip.readUInt32LE(at) === 0x04034b50; ) {
    const start = at + 30 + zip.readUInt16LE(at + 26) + zip.readUInt16LE(at + 28);
    at = start + zip.readUInt32LE(at + 18);
    texts.push(inflateRawSync(zip.subarray(start, at)).toString());
  }
  if (texts.join('') === '') throw new Error('The debug export is empty');
  return texts.join('\n');
}
