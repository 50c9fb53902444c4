/* The six agencies and the own server: what each truly has, and what the program says that it has. */
import { readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { isSubmittedTo } from '../../common/agencies/statuses';
import type { EnrichedFile } from '../../common/library/records';
import type { World } from './world';

export interface Copy {
  name: string;
  /** Where the program keeps the agency's id. */
  id?: string;
  /** At a tracked agency: it went for review. Elsewhere: it arrived. */
  counts: boolean;
  verdict?: string;
}

export interface Receiver {
  copies(): Copy[];
  claim(file: EnrichedFile): { isSent: boolean; id?: string | null; verdict?: string | null };
}

export function receiversOf(world: World) {
  const { adobe, shutterstock, getty, pond5, depositphotos, dreamstime, sftp, destinationId } = world;
  const tracked = (name: string, id: unknown, place: string, waitsIn: string): Copy | [] =>
    place === 'deleted' ? [] : { name, id: `${id}`, counts: place !== waitsIn, verdict: place };
  const arrived = (name: string): Copy => ({ name, counts: true });
  const marked = (agency: string) => (file: EnrichedFile) => ({
    isSent: Boolean(file.untrackedUploads?.some((marked) => marked === agency)),
  });

  return {
    adobe: {
      copies: () => adobe.entries().flatMap((it) => tracked(it.originalName, it.id, it.place, 'pending')),
      claim: (it) => ({
        isSent: isSubmittedTo(it, 'adobe'),
        id: it.adobeFileId,
        verdict: it.adobeApproval,
      }),
    },
    shutterstock: {
      copies: () =>
        shutterstock
          .assets()
          .flatMap((it) => tracked(it.originalFilename, it.mediaId, it.place, 'not-submitted')),
      claim: (it) => ({
        isSent: isSubmittedTo(it, 'shutterstock'),
        id: it.shutterstockFileId,
        verdict: it.shutterstockApproval,
      }),
    },
    getty: {
      copies: () => getty.contributions().flatMap((it) => tracked(it.name, it.masterId, it.place, 'pending')),
      claim: (it) => ({
        isSent: isSubmittedTo(it, 'getty'),
        id: it.gettyFileId,
        verdict: it.gettyApproval,
      }),
    },
    pond5: { copies: () => pond5.state.clips.map(({ name }) => arrived(name)), claim: marked('pond5') },
    depositphotos: {
      copies() {
        // The part that a cut has left there never becomes an item.
        const whole = depositphotos.ftp.seen('stored');
        const inFtp = readdirSync(depositphotos.ftp.root).filter((name) => whole.includes(`/${name}`));
        return [...depositphotos.names(), ...inFtp].map(arrived);
      },
      claim: marked('depositphotos'),
    },
    // It takes in whatever lies on its server, also half a photo.
    dreamstime: {
      copies() {
        const waiting = dreamstime
          .waiting()
          .filter((path) => !path.endsWith('.csv'))
          .map((path) => ({ name: basename(path), bytes: readOrNothing(join(dreamstime.root, path)) }));
        return [...dreamstime.takenIn, ...waiting].map((it) => ({ name: it.name, counts: isWhole(it) }));
      },
      claim: marked('dreamstime'),
    },
    // A second upload replaces the first.
    'own server': {
      copies: () => [...new Set(sftp.seen('stored'))].map((path) => arrived(path.slice(1))),
      claim: (file) => ({ isSent: Boolean(file.ftpUploads?.includes(destinationId)) }),
    },
  } satisfies Record<string, Receiver>;
}

/** The sample clip is small enough to arrive in one piece. */
function isWhole({ name, bytes }: { name: string; bytes: Buffer }): boolean {
  return name.endsWith('.jpg') ? bytes.subarray(-2).toString('hex') === 'ffd9' : bytes.length > 0;
}

/** The stand-in deletes in the background. */
function readOrNothing(path: string): Buffer {
  try {
    return readFileSync(path);
  } catch {
    return Buffer.alloc(0);
  }
}

export type Receivers = Record<keyof ReturnType<typeof receiversOf>, Receiver>;
