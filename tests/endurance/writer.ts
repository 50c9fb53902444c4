/* A person who edits texts all the time, and remembers each that the program acknowledged. */
import type { EnrichedFile } from '../../common/library/records';
import { idOf, type Library } from './library';
import type { Program } from './program';
import { KEYWORDS, type World } from './world';

export type Writer = ReturnType<typeof createWriter>;

const NEWEST = 8;

type Texts = Pick<EnrichedFile, 'title' | 'description' | 'keywords'>;

const wordingOf = ({ title, description, keywords }: Texts) => `${title} | ${description} | ${keywords}`;

export function createWriter(world: World, program: Program, library: Library) {
  /** By file: the last edit that was acknowledged, then those that got no answer. */
  const edits = new Map<string | undefined, string[]>();
  let tries = 0;

  const writer = {
    acknowledged: 0,
    lost: [] as string[],
    onAcknowledged: () => {},

    async write(path: string) {
      const title = `A harbour as the photographer saw it on day ${++tries}`;
      const description = `Boats rest at the pier of a village, written by hand on day ${tries}`;
      const texts = { title, description, keywords: [...KEYWORDS, `day${tries}`] };
      edits.get(idOf(path))?.push(wordingOf(texts));
      await program.ask('PUT', '/api/metadata', { path, ...texts, category: 'Nature' });
      edits.set(idOf(path), [wordingOf(texts)]);
      writer.acknowledged++;
      writer.onAcknowledged();
    },

    /** Tells each loss once. */
    check(name: string, texts: Texts, where: string) {
      const written = edits.get(idOf(name));
      if (!written || written.includes(wordingOf(texts))) return;
      edits.delete(idOf(name));
      writer.lost.push(`${name} in ${where}: "${wordingOf(texts)}" for "${written[0]}"`);
      world.say(`FAULT: lost text, ${writer.lost.at(-1)}`);
    },

    /** Reads all, then edits one file that the page would let a person edit. */
    async turn() {
      const files = await library.list();
      for (const file of files.filter(isIndexed)) writer.check(file.name, file, 'the library');
      const open = files.filter((file) => file.title && !(file.processingState && !file.processingAgency));
      const file = world.pick(world.random() < 0.7 ? open.slice(-NEWEST) : open);
      if (file) await writer.write(file.path);
    },
  };
  return writer;
}

const isIndexed = (file: EnrichedFile) => file.metadataComplete !== null;
