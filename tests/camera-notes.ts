import { appendFileSync, readFileSync, writeFileSync } from 'node:fs';

/* What cameras write into their clips, each in a box of its own that nobody plays. */

function box(name: string, content: Buffer): Buffer {
  const head = Buffer.from(`????${name}`);
  head.writeUInt32BE(head.length + content.length);
  return Buffer.concat([head, content]);
}

/** At the end of the box that describes the film. */
export function addNotes(path: string, notes: Buffer): void {
  const film = readFileSync(path);
  const at = film.lastIndexOf('moov') - 4;
  const end = at + film.readUInt32BE(at);
  const added = box('udta', notes);
  film.writeUInt32BE(end - at + added.length, at);
  writeFileSync(path, Buffer.concat([film.subarray(0, end), added, film.subarray(end)]));
}

/** A Nikon tells its clock twice: as the date of the container, as if it were UTC, and here. */
export function addNikonClock(path: string, clock: string): void {
  // The creation date, as a text of 20 bytes.
  const head = Buffer.from([0, 0, 0, 0x11, 0, 2, 0, 20]);
  addNotes(path, box('NCDT', box('NCTG', Buffer.concat([head, Buffer.from(`${clock}\0`)]))));
}

/** A GoPro tells the seconds since 1970 on its clock, and apart from them how many minutes that is ahead of UTC. */
export function addGoProClock(path: string, clock: string, zoneMinutes: number): void {
  const [time, zone] = [Buffer.alloc(8), Buffer.alloc(4)];
  time.writeBigInt64BE(BigInt(Date.parse(`${clock}Z`) / 1000));
  zone.writeInt16BE(zoneMinutes);
  const entry = (name: string, type: string, size: number, data: Buffer) =>
    Buffer.concat([Buffer.from(name + type), Buffer.from([size, 0, 1]), data]);
  addNotes(path, box('GPMF', Buffer.concat([entry('CDAT', 'J', 8, time), entry('TZON', 's', 2, zone)])));
}

/** A Sony tells its clock and how far that is ahead of UTC in an XML document behind the film. */
export function addSonyClock(path: string, clock: string): void {
  const notes = `<NonRealTimeMeta xmlns="urn:schemas-professionalDisc:nonRealTimeMeta:ver.2.00">
    <CreationDate value="${clock}"/></NonRealTimeMeta>`;
  const handler = box('hdlr', Buffer.from(`${'\0'.repeat(8)}nrtm${'\0'.repeat(13)}`));
  const xml = box('xml ', Buffer.from(`\0\0\0\0${notes}`));
  appendFileSync(path, box('meta', Buffer.concat([Buffer.alloc(4), handler, xml])));
}
