import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, posix } from 'node:path';
import { parse } from 'csv-parse/sync';
import { type ListedEntry, startFtpStandIn } from './transfer/ftp';

const FOLDERS: Record<string, { marker: string; takes: RegExp }> = {
  '/': { marker: '! UPLOAD YOUR IMAGE FILES HERE !', takes: /\.jpe?g$/i },
  '/video': { marker: '! UPLOAD YOUR VIDEO FILES HERE !', takes: /\.(mp4|mov|avi|mkv)$/i },
};
const LONGEST_TITLE = 130;

export interface DreamstimeState {
  /** How many listings show a media file before it leaves. */
  listingsToIngest: number;
  /** Media of these names never leave. */
  slow: string[];
  csvStays: boolean;
  /** Each listing uses up one. */
  listings: ('no-markers' | 'cut-short' | undefined)[];
}

export type DreamstimeStandIn = Awaited<ReturnType<typeof startDreamstimeStandIn>>;

/**
 * Dreamstime's upload server: FTP with explicit TLS, on which time passes by listings. Like the real one it never
 * tells what it did with a file; what it would silently get wrong is noted in `complaints`.
 */
export async function startDreamstimeStandIn() {
  const ftp = await startFtpStandIn('explicit');
  const state: DreamstimeState = { listingsToIngest: 1, slow: [], csvStays: false, listings: [] };
  /** The contributor's Uploads: what was taken in, with the CSV row that was applied to it. */
  const uploads = new Map<string, { bytes: Buffer; row?: Record<string, string> }>();
  /** All that was ever taken in: a name that comes again is a second item. */
  const takenIn: { name: string; bytes: Buffer }[] = [];
  const complaints: string[] = [];
  const timesListed = new Map<string, number>();

  ftp.login.username = '7654321';
  ftp.faults.noOverwrite = true;
  mkdirSync(join(ftp.root, 'video'));
  for (const [folder, { marker }] of Object.entries(FOLDERS))
    writeFileSync(join(ftp.root, folder, marker), '');

  /** The paths of all that was sent and has not left. */
  const waiting = () =>
    Object.entries(FOLDERS).flatMap(([folder, { marker }]) =>
      readdirSync(join(ftp.root, folder), { withFileTypes: true })
        .filter((entry) => entry.isFile() && entry.name !== marker)
        .map(({ name }) => posix.join(folder, name)),
    );

  function takeAway(path: string): Buffer {
    const bytes = readFileSync(join(ftp.root, path));
    rmSync(join(ftp.root, path));
    timesListed.delete(path);
    return bytes;
  }

  function applyCsv(text: string): void {
    const rows: Record<string, string>[] = parse(text, { columns: true });
    const refusal = rows.map(faultOfRow).find(Boolean);
    if (refusal) return void complaints.push(`CSV refused: ${refusal}`);
    for (const row of rows) {
      const name = row.Filename ?? '';
      const upload = uploads.get(name);
      if (waiting().some((path) => posix.basename(path) === name)) complaints.push(`CSV came before ${name}`);
      else if (upload) upload.row = row;
    }
  }

  function age(folder: string): void {
    const paths = waiting().filter((path) => posix.dirname(path) === folder);
    const csvs = folder === '/' ? paths.filter((path) => path.endsWith('.csv')) : [];
    if (csvs.length > 1) complaints.push('two CSV files at once');
    // First, so that a file that leaves with this very listing counts as still waiting.
    if (!state.csvStays) for (const path of csvs) applyCsv(takeAway(path).toString());

    for (const path of paths.filter((path) => !csvs.includes(path))) {
      const name = posix.basename(path);
      const times = (timesListed.get(path) ?? 0) + 1;
      timesListed.set(path, times);
      if (!FOLDERS[folder]?.takes.test(name)) complaints.push(`${name} does not belong in ${folder}`);
      else if (times >= state.listingsToIngest && !state.slow.includes(name)) {
        const bytes = takeAway(path);
        uploads.set(name, { bytes });
        takenIn.push({ name, bytes });
      }
    }
  }

  ftp.faults.listing = (folder, entries) => {
    const isMarker = ({ name }: ListedEntry) => name === FOLDERS[folder]?.marker;
    const [markers, others] = [entries.filter(isMarker), entries.filter((entry) => !isMarker(entry))];
    const fault = state.listings.shift();
    if (fault) return fault === 'cut-short' ? markers : others;
    age(folder);
    return [...markers, ...others];
  };

  return {
    ...ftp,
    state,
    uploads,
    takenIn,
    complaints,
    waiting,
    /** As if an earlier run had left it there. */
    place: (path: string, content: string | Buffer) => writeFileSync(join(ftp.root, path), content),
  };
}

/** One bad row, and the whole file is refused. */
function faultOfRow(row: Record<string, string>): string | undefined {
  const name = row.Filename;
  if (!name) return 'no "Filename" column';
  const title = row[FOLDERS['/video']?.takes.test(name) ? 'Video Name' : 'Image Name'];
  if (!title?.trim() || title.length > LONGEST_TITLE) return `the title of ${name}`;
  if (title === row.Description) return `the description of ${name} repeats its title`;
  if (!/^\d+$/.test(row['Category 1'] ?? '')) return `the category of ${name}`;
}
