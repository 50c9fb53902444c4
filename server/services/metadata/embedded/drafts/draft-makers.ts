import type { ChildProcess } from 'node:child_process';
import { availableParallelism } from 'node:os';
import { startApart } from '../../../../lib/apart/script-process';
import { makeTextDraft, type TextDraft, type TextWish } from './text-drafts';

/**
 * Who makes the drafts. Each of them costs the server some milliseconds in which it answers nobody, so while many files
 * wait, processes of their own do it, each with an ExifTool.
 */

/** The other half of the cores is left to the server and the user. */
export const MOST_MAKERS = Math.max(2, Math.floor(availableParallelism() / 2));

export interface DraftWish extends TextWish {
  id: number;
}

export interface DraftAnswer {
  id: number;
  draft?: TextDraft;
  error?: { message: string; code?: string };
}

interface Maker {
  child: ChildProcess;
  open: Map<number, { resolve(draft: TextDraft): void; reject(error: Error): void }>;
}

const makers = new Set<Maker>();
let lastId = 0;

/** How many files can be in work. While ExifTool writes into some, others are looked at. */
export function draftPlaces(): number {
  return makers.size > 0 ? 16 * MOST_MAKERS : 8;
}

/** Only there where the whole program is built. Else the server does it all. */
const PROGRAM = 'dist/server/services/metadata/embedded/drafts/draft-maker.js';
let isUsable = !import.meta.url.endsWith('.ts');

/** Each start holds up the server, so others get their turn in between. */
const CALL_EVERY_MS = 100;
let wanted = 0;
let calling: NodeJS.Timeout | undefined;

export function callDraftMakers(): void {
  wanted = MOST_MAKERS;
  callNext();
}

function callNext(): void {
  if (!isUsable || calling || makers.size >= wanted) return;
  calling = setTimeout(() => {
    calling = undefined;
    if (makers.size < wanted) makers.add(startMaker());
    callNext();
  }, CALL_EVERY_MS).unref();
}

/** A draft that is not done yet fails, and nothing of it stays. */
export function dismissDraftMakers(): void {
  wanted = 0;
  for (const { child } of makers) if (child.connected) child.disconnect();
}

export async function draftTexts(wish: TextWish): Promise<TextDraft> {
  const [maker] = [...makers]
    .filter(({ child }) => child.connected)
    .sort((a, b) => a.open.size - b.open.size);
  if (!maker) return makeTextDraft(wish);
  return new Promise((resolve, reject) => {
    const asked: DraftWish = { ...wish, id: ++lastId };
    maker.open.set(asked.id, { resolve, reject });
    maker.child.send(asked, () => {});
  });
}

function startMaker(): Maker {
  const { child, ended } = startApart(PROGRAM);
  const maker: Maker = { child, open: new Map() };
  let hasAnswered = false;
  child.on('message', (answer) => {
    hasAnswered = true;
    const { id, draft, error } = answer as DraftAnswer;
    const wish = maker.open.get(id);
    maker.open.delete(id);
    if (draft) wish?.resolve(draft);
    else wish?.reject(Object.assign(new Error(error?.message), error));
  });
  void ended.then((reason) => {
    makers.delete(maker);
    // One that cannot even begin would lose every write.
    if (!hasAnswered && maker.open.size > 0) isUsable = false;
    // Worth another try, as after any break.
    const lost = Object.assign(new Error(`The write was broken off: ${reason}`), { code: 'EAGAIN' });
    for (const { reject } of maker.open.values()) reject(lost);
    // The next large edit may have begun while it was leaving.
    callNext();
  });
  return maker;
}
