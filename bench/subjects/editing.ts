import { execFile } from 'node:child_process';
import { cpSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import Database from 'better-sqlite3';
import { exiftoolPath } from 'exiftool-vendored';
import { pollUntil } from '../../server/lib/waits';
import { MOST_MAKERS } from '../../server/services/metadata/embedded/drafts/draft-makers';
import { type Finding, milliseconds, sideBySide, timed } from '../findings';
import { drawPhotos } from '../photos';
import { startServer } from '../running-server';

const PHOTOS = 10_000;

/** Gives all photos one title, renames one of them meanwhile, and waits until the title stands in each file. */
export async function editing(folder: string): Promise<Finding[]> {
  const photos = drawPhotos(folder, PHOTOS);
  const others = join(folder, 'For ExifTool');
  cpSync(photos, others, { recursive: true });
  const server = await startServer();
  await server.ask('POST', '/api/workspaces', { path: photos });
  await server.ask('POST', '/api/metadata/scan-all', { path: photos });
  const db = new Database(join(folder, 'corvalo', 'microstock.db'), { readonly: true });
  const unwritten = db
    .prepare(
      "SELECT count(*) FROM settings WHERE key >= 'unfinished.write-back:' AND key < 'unfinished.write-back;'",
    )
    .pluck();

  let round = 0;
  const holds: number[] = [];
  const renames: number[] = [];
  const edit = async () => {
    const title = `Harbour at night ${++round}`;
    const paths = readdirSync(photos).map((name) => join(photos, name));
    await server.state();
    const time = await timed(async () => {
      await server.ask('PATCH', '/api/metadata/batch', { paths, patch: { title } });
      // One whose turn has not come yet.
      const renaming = { oldPath: paths.at(-1)!, newName: `IMG_${PHOTOS}_${round}.jpg` };
      renames.push(await timed(() => server.ask('POST', '/api/files/rename', { renames: [renaming] })));
      await pollUntil(() => unwritten.get() === 0, { everyMs: 100, timeoutMs: 1_800_000 });
    });
    holds.push((await server.state()).longestHold);
    const untitled = readdirSync(photos).filter((name) => !readFileSync(join(photos, name)).includes(title));
    if (untitled.length > 0) throw new Error(`${untitled.length} photos have not received their title`);
    return time;
  };

  const exiftool = await exiftoolPath();
  const writeAlone = () => {
    const title = `Harbour at night ${round}`;
    const names = readdirSync(others);
    const shares = Array.from({ length: MOST_MAKERS }, (_, at) => {
      const list = join(folder, `${at}.txt`);
      const share = names.filter((_, place) => place % MOST_MAKERS === at);
      writeFileSync(list, share.map((name) => join(others, name)).join('\n'));
      return list;
    });
    const tags = [`-IPTC:ObjectName=${title}`, `-XMP-dc:Title=${title}`, '-codedcharacterset=utf8'];
    const write = (list: string) =>
      promisify(execFile)(exiftool, ['-overwrite_original', '-m', ...tags, '-@', list]);
    return timed(() => Promise.all(shares.map(write)));
  };

  const findings = await sideBySide(
    { what: 'until the files have the title', run: edit },
    { what: `by ExifTool alone, with ${MOST_MAKERS} processes`, run: writeAlone },
    { rounds: 2, aim: 'at most 2' },
  );
  return [
    ...findings,
    {
      what: 'longest hold of the server',
      value: milliseconds(Math.max(...holds.slice(1))),
      aim: 'under 100 ms',
    },
    { what: 'a rename meanwhile', value: milliseconds(Math.max(...renames)), aim: 'under 1,000 ms' },
  ];
}
