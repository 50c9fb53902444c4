import { setImmediate as nextTurn } from 'node:timers/promises';
import { removeOpenDrafts } from '../../../../lib/drafts';
import { errorText } from '../../../../lib/error-text';
import { limitToOneExifTool, shutdownExifTool } from '../../../media/exiftool-client';
import type { DraftAnswer, DraftWish } from './draft-makers';
import { makeTextDrafts } from './grouped-drafts';

/* A program of its own: one of those that make drafts while many files wait. */

limitToOneExifTool();

let wishes: DraftWish[] = [];
/** While ExifTool writes one group, the next is looked at. */
const GROUPS_AT_ONCE = 2;
let groups = 0;

process.on('message', (wish) => {
  wishes.push(wish as DraftWish);
  if (groups < GROUPS_AT_ONCE) void work();
});
// How it learns that nobody needs it any more, or that the server has ended, however that was.
process.on('disconnect', end);
if (!process.connected) void end();

/** What comes in meanwhile is the next group. */
async function work(): Promise<void> {
  groups += 1;
  // Those that come together are one group.
  await nextTurn();
  while (wishes.length > 0) {
    const group = wishes;
    wishes = [];
    await Promise.all(makeTextDrafts(group).map((draft, at) => tell(group[at]!.id, draft)));
  }
  groups -= 1;
}

async function tell(id: number, making: Promise<DraftAnswer['draft']>): Promise<void> {
  const answer = await making.then(
    (draft): DraftAnswer => ({ id, draft }),
    (error): DraftAnswer => ({ id, error: { message: errorText(error), code: error?.code } }),
  );
  if (answer.draft) handedOver = [...handedOver.slice(1 - MOST_UNTAKEN), answer.draft.path];
  if (process.connected) process.send?.(answer, undefined, undefined, () => {});
}

/** The server has no more of them in work. Those that it did not put in their places before it ended are left to us. */
const MOST_UNTAKEN = 100;
let handedOver: readonly string[] = [];

async function end(): Promise<void> {
  await shutdownExifTool({ forGood: true }).catch(() => {});
  removeOpenDrafts(handedOver);
  process.exit();
}
