import { setImmediate as nextTurn } from 'node:timers/promises';

const ITEMS_PER_TURN = 500;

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

/** The JSON text of an answer with long lists. As one piece, a large one would hold up all other requests. */
export async function jsonInTurns(answer: object): Promise<Buffer> {
  const pieces: Buffer[] = [];
  for await (const text of piecesOf(answer)) pieces.push(Buffer.from(text));
  return Buffer.concat(pieces);
}

async function* piecesOf(value: unknown): AsyncGenerator<string> {
  if (Array.isArray(value)) {
    let separator = '[';
    for await (const slice of inTurns(value)) {
      yield separator + JSON.stringify(slice).slice(1, -1);
      separator = ',';
    }
    yield value.length > 0 ? ']' : '[]';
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
