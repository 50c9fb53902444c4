import { open, stat } from 'node:fs/promises';
import { join, posix } from 'node:path';
import { pathKey } from '../../lib/path-key';
import { checkSourceFor } from '../../services/sources/source-probe';
import { type SentFile, sentUnderName } from '../../services/status-controller/upload-records';
import type { RunContext } from './run-context';
import { readDestinations } from './store';

const END_BYTES = 64 * 1024;

/** The file that is being sent to each place, by a run that may be another destination's. */
const underWay = new Map<string, string>();

/**
 * Holds the names at the run's place until `release`. Those that are `taken` are not among them: another file is on its
 * way there under each.
 */
export function holdNames({ destination, folder, remoteDir }: RunContext, names: readonly string[]) {
  const files = names.map((name) => ({
    name,
    path: join(folder, name),
    place: `${destination.host}:${posix.join(remoteDir, name)}`.normalize('NFC').toLowerCase(),
  }));
  const taken = files.filter(({ path, place }) => (underWay.get(place) ?? path) !== path);
  const held = files.filter(({ place }) => !underWay.has(place));
  for (const { path, place } of held) underWay.set(place, path);
  return {
    taken: new Set(taken.map(({ name }) => name)),
    release() {
      for (const { place } of held) underWay.delete(place);
    },
  };
}

/**
 * Cameras count from the start again with each card. So what lies on the server may be another file's, which was sent
 * under the same name, perhaps by way of another destination: its size tells. The file's own older copy may be replaced,
 * and that of a duplicate.
 */
export async function isCopyOfNamesake(
  host: string,
  folder: string,
  name: string,
  size: number,
): Promise<boolean> {
  const path = join(folder, name);
  const others = readDestinations()
    .filter((destination) => destination.host.toLowerCase() === host.toLowerCase())
    .flatMap(({ id }) => sentUnderName(id, name))
    .filter((other) => pathKey(other.path) !== pathKey(path));
  if (others.length === 0) return false;
  const hasOwnSize = (await sizeOf(path)) === size;
  const isCopyOf = async (other: SentFile) => {
    const source = await checkSourceFor(other.path, { emptyIsAway: true });
    const sizeNow = source && source.state !== 'ok' ? undefined : await sizeOf(other.path);
    if ((other.size ?? sizeNow ?? size) !== size) return false;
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
