import { open, stat } from 'node:fs/promises';
import { join, posix } from 'node:path';
import { pathBeforeDeletion } from '../../../common/paths';
import { pathKey } from '../../lib/path-key';
import { checkSourceFor } from '../../services/sources/source-probe';
import { type SentFile, sentUnderName } from '../../services/status-controller/upload-records';
import type { RunContext } from './run-context';
import { readDestinations } from './store';

const END_BYTES = 64 * 1024;

/** The places on servers to which files are being sent. */
const underWay = new Set<string>();

/**
 * Holds the names at the run's place until `release`, but for those that are `taken` by another destination's run. Two
 * uploads to one place would mix, and a stop of the one deletes what the other sends, though it be the same file.
 */
export function holdNames({ destination, remoteDir }: RunContext, names: readonly string[]) {
  const placeOf = (name: string) =>
    `${destination.host}:${posix.join(remoteDir, name)}`.normalize('NFC').toLowerCase();
  const taken = new Set(names.filter((name) => underWay.has(placeOf(name))));
  const held = names.filter((name) => !taken.has(name)).map(placeOf);
  for (const place of held) underWay.add(place);
  return {
    taken,
    release() {
      for (const place of held) underWay.delete(place);
    },
  };
}

/**
 * Cameras count from the start again with each card. So what lies on the server may be another file's, which was sent
 * under the same name: its size tells. All destinations are looked at, for two may lead to one server by different
 * addresses, at home and from afar. The file's own older copy may be replaced, and that of a duplicate.
 */
export async function isCopyOfNamesake(folder: string, name: string, size: number): Promise<boolean> {
  const path = join(folder, name);
  const others = readDestinations()
    .flatMap(({ id }) => sentUnderName(id, name))
    .filter((other) => pathKey(other.path) !== pathKey(path));
  if (others.length === 0) return false;
  const hasOwnSize = (await sizeOf(path)) === size;
  const isCopyOf = async (other: SentFile) => {
    // The place of a deleted one lies in no workspace, but on the same drive.
    const source = await checkSourceFor(pathBeforeDeletion(other.path), { emptyIsAway: true });
    const sizeNow = source && source.state !== 'ok' ? undefined : await sizeOf(other.path);
    // Another program may have sent it anew, with other texts.
    if (![other.size ?? sizeNow ?? size, sizeNow].includes(size)) return false;
    // It was deleted, or its drive is away, and nobody can tell.
    return sizeNow === undefined ? !hasOwnSize : !(await endAlike(path, other.path));
  };
  return (await Promise.all(others.map(isCopyOf))).includes(true);
}

function sizeOf(path: string): Promise<number | undefined> {
  return stat(path).then(
    ({ size }) => size,
    () => undefined,
  );
}

/** So do copies of one photo, whatever was written into them since: the texts stand before the picture. */
async function endAlike(...paths: [string, string]): Promise<boolean> {
  const [end, other] = await Promise.all(paths.map(endOf));
  return end!.equals(other!);
}

async function endOf(path: string): Promise<Buffer> {
  const file = await open(path);
  try {
    const { size } = await file.stat();
    const { buffer, bytesRead } = await file.read({
      buffer: Buffer.alloc(END_BYTES),
      position: Math.max(0, size - END_BYTES),
    });
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}
