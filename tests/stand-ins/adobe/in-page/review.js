/* The review page: its list is in no markup, only in the properties of the component above the tiles. */
import { ask, context, find, makeTile, plays } from './shared.js';

function showList({ content, contentMeta: { currentPage, contentPages, contentLimit } }) {
  const list = { memoizedProps: { content, currentContentPage: currentPage, contentPages, contentLimit } };
  const tiles = content.map(makeTile);
  if (!plays.isUnreadable)
    for (const tile of tiles) tile.__reactFiber$x = { memoizedProps: {}, return: list };
  find('#grid').replaceChildren(...tiles);
}

showList(context);
if (plays.isFilling) setInterval(async () => showList(await ask('GET', '/en/uploads/review')), 1000);
