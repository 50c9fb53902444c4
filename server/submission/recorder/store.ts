/* Recordings on disk. There is no index file that could disagree with the folders: they are read instead. */
import fsPromises from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { RecordingsSummary } from '../../../common/agencies/browser';
import { localDate } from '../../lib/logger/log-files';
import {
  DAY_FOLDER,
  duplicateKey,
  type RecordingHead,
  readRelPath,
  recordingRelPath,
} from './recording-names';

export const RECORDINGS_CAP_BYTES = 100 * 1024 * 1024;
export const RECORDINGS_RETENTION_DAYS = 90;

export interface RecordingStore {
  has(agency: string, step: string, variant: string | null, hash: string): Promise<boolean>;
  write(rec: RecordingHead, text: string): Promise<void>;
  prune(limits: { maxAgeDays: number; capBytes: number; now: Date }): Promise<void>;
  summary(): Promise<RecordingsSummary>;
}

type FileOperations = Pick<
  typeof fsPromises,
  'mkdir' | 'readdir' | 'rename' | 'rmdir' | 'stat' | 'unlink' | 'writeFile'
>;

/** By the path below the root. */
type Index = Map<string, { key: string; day: string; sortKey: string; size: number }>;

const ignore = () => {};

export function summarizeAgencyRecordings(root: string): Promise<RecordingsSummary> {
  return createFsRecordingStore({ root }).summary();
}

export function createFsRecordingStore({
  root,
  capBytes = RECORDINGS_CAP_BYTES,
  fs = fsPromises,
}: {
  root: string;
  capBytes?: number;
  fs?: FileOperations;
}): RecordingStore {
  let known: Index | undefined;
  const rescan = async () => {
    known = (await scan(root, fs)).index;
    return known;
  };
  const indexed = async () => known ?? rescan();
  const remove = (relPath: string) => fs.unlink(join(root, relPath)).catch(ignore);
  const removeIfEmpty = (folder: string) => fs.rmdir(join(root, folder)).catch(ignore);

  const evictDownTo = async (index: Index, bytes: number) => {
    let total = sizeOf(index);
    if (total <= bytes) return;
    const oldestFirst = [...index].sort(([, one], [, other]) => (one.sortKey < other.sortKey ? -1 : 1));
    for (const [relPath, { size }] of oldestFirst) {
      if (total <= bytes) return;
      await remove(relPath);
      index.delete(relPath);
      total -= size;
      await removeIfEmpty(dirname(relPath));
    }
  };

  return {
    async has(...identity) {
      const wanted = duplicateKey(...identity);
      return [...(await indexed()).values()].some(({ key }) => key === wanted);
    },

    async write(rec, text) {
      const index = await indexed();
      const size = Buffer.byteLength(text);
      await evictDownTo(index, capBytes - size);
      const relPath = recordingRelPath(rec);
      const file = join(root, relPath);
      await fs.mkdir(dirname(file), { recursive: true });
      try {
        await fs.writeFile(`${file}.tmp`, text);
        await fs.rename(`${file}.tmp`, file);
      } catch (error) {
        await remove(`${relPath}.tmp`);
        throw error;
      }
      const facts = readRelPath(relPath);
      if (facts) index.set(relPath, { ...facts, size });
    },

    async prune({ maxAgeDays, capBytes: cap, now }) {
      const cutOff = localDate(now, maxAgeDays);
      const { index, drafts, dayFolders } = await scan(root, fs);
      for (const draft of drafts) await remove(draft);
      for (const [relPath, { day }] of index) if (day < cutOff) await remove(relPath);
      for (const folder of dayFolders) await removeIfEmpty(folder);
      await evictDownTo(await rescan(), cap);
    },

    async summary() {
      const index = await rescan();
      return { files: index.size, bytes: sizeOf(index) };
    },
  };
}

/** What cannot be read counts as absent. Files of other names are not ours, and are never counted or deleted. */
async function scan(root: string, fs: FileOperations) {
  const entriesOf = (folder: string) =>
    fs.readdir(join(root, folder), { withFileTypes: true }).catch(() => []);
  const foldersOf = async (folder: string) =>
    (await entriesOf(folder)).filter((entry) => entry.isDirectory()).map(({ name }) => name);

  const dayFolders: string[] = [];
  for (const agency of await foldersOf('')) {
    for (const day of await foldersOf(agency)) if (DAY_FOLDER.test(day)) dayFolders.push(`${agency}/${day}`);
  }
  const index: Index = new Map();
  const drafts: string[] = [];
  for (const folder of dayFolders) {
    for (const entry of await entriesOf(folder)) {
      const relPath = `${folder}/${entry.name}`;
      if (relPath.endsWith('.json.tmp')) drafts.push(relPath);
      const facts = entry.isFile() && readRelPath(relPath);
      const stats = facts && (await fs.stat(join(root, relPath)).catch(ignore));
      if (facts && stats) index.set(relPath, { ...facts, size: stats.size });
    }
  }
  return { index, drafts, dayFolders };
}

function sizeOf(index: Index): number {
  return [...index.values()].reduce((sum, { size }) => sum + size, 0);
}
