import { parseJson, readLines } from './text-lines';

/** Reads a `fetch` answer that holds one JSON object a line, and lets go of the body at the end. */
export async function readNdjsonStream<Item = unknown>(
  reader: ReadableStreamDefaultReader<Uint8Array>,
  signal: AbortSignal,
  onItem: (item: Item) => void,
): Promise<void> {
  try {
    await readLines(reader, signal, (line) => {
      const item = parseJson(line);
      if (item) onItem(item.value as Item);
    });
  } finally {
    await reader.cancel().catch(() => {});
  }
}
