/* A person who edits texts all the time, and remembers each that the program acknowledged. */
import type { EnrichedFile, ImageMetadata } from '../../common/library/records';
import { idOf, type Library } from './library';
import type { Program } from './program';
import { KEYWORDS, type World } from './world';

export type Writer = ReturnType<typeof createWriter>;

const NEWEST = 8;

export function createWriter(world: World, program: Program, library: Library) {
  /** By file: the last title that was acknowledged, then those that got no answer. */
  const titles = new Map<string | undefined, string[]>();
  let tries = 0;

  const writer = {
    acknowledged: 0,
    lost: [] as string[],
    onAcknowledged: () => {},

    async write(path: string) {
      const title = `A harbour as the photographer saw it on day ${++tries}`;
      const description = `Boats rest at the pier of a village, written by hand on day ${tries}`;
      titles.get(idOf(path))?.push(title);
      const texts: Partial<ImageMetadata> = { title, description, keywords: KEYWORDS, category: 'Nature' };
      await program.ask('PUT', '/api/metadata', { path, ...texts });
      titles.set(idOf(path), [title]);
      writer.acknowledged++;
      writer.onAcknowledged();
    },

    /** Tells each loss once. */
    check(name: string, title: string, where: string) {
      const written = titles.get(idOf(name));
      if (!written || written.includes(title)) return;
      titles.delete(idOf(name));
      writer.lost.push(`${name} in ${where}: "${title}" for "${written[0]}"`);
      world.say(`FAULT: lost text, ${writer.lost.at(-1)}`);
    },

    /** Reads all, then edits one file that the page would let a person edit. */
    async turn() {
      const files = await library.list();
      for (const { name, title } of files.filter(isIndexed)) writer.check(name, title, 'the library');
      const open = files.filter((file) => file.title && !(file.processingState && !file.processingAgency));
      const file = world.pick(world.random() < 0.7 ? open.slice(-NEWEST) : open);
      if (file) await writer.write(file.path);
    },
  };
  return writer;
}

const isIndexed = (file: EnrichedFile) => file.metadataComplete !== null;
