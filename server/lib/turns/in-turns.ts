import { setImmediate as nextTurn } from 'node:timers/promises';

const ITEMS_PER_TURN = 500;

/** The engine fetches fresh memory for each text above 128 KB, which makes large pieces four times as dear. */
const ITEMS_PER_PIECE = 50;

/** Hands out a long list in portions, between which other requests get their turn. */
export async function* inTurns<Item>(
  items: readonly Item[],
  size = ITEMS_PER_TURN,
): AsyncGenerator<readonly Item[]> {
  for (let start = 0; start < items.length; start += size) {
    if (start > 0) await nextTurn();
    yield items.slice(start, start + size);
  }
}

/**
 * The JSON text of an answer with long lists. As one piece, a large one would hold up all other requests. A list may
 * also be a generator of its portions, so that its items are never all in memory.
 */
export async function jsonInTurns(answer: object): Promise<Buffer> {
  return Buffer.concat(await jsonPiecesInTurns(answer));
}

/** The same text, for whoever can send it without joining it. */
export async function jsonPiecesInTurns(answer: object): Promise<Buffer[]> {
  const pieces: Buffer[] = [];
  for await (const text of piecesOf(answer)) pieces.push(Buffer.from(text));
  return pieces;
}

async function* piecesOf(value: unknown): AsyncGenerator<string> {
  if (Array.isArray(value) || isPortions(value)) {
    let separator = '[';
    for await (const slice of Array.isArray(value) ? inTurns(value) : value) {
      for (let at = 0; at < slice.length; at += ITEMS_PER_PIECE) {
        yield separator + JSON.stringify(slice.slice(at, at + ITEMS_PER_PIECE)).slice(1, -1);
        separator = ',';
      }
    }
    yield separator === '[' ? '[]' : ']';
  } else if (typeof value === 'object' && value !== null) {
    let separator = '{';
    for (const [name, member] of Object.entries(value)) {
      if (member === undefined) continue;
      yield `${separator}${JSON.stringify(name)}:`;
      yield* piecesOf(member);
      separator = ',';
    }
    yield separator === '{' ? '{}' : '}';
  } else {
    yield JSON.stringify(value);
  }
}

function isPortions(value: unknown): value is AsyncIterable<readonly unknown[]> {
  return typeof value === 'object' && value !== null && Symbol.asyncIterator in value;
}
