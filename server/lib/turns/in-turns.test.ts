import { expect, it } from 'vitest';
import { inTurns, jsonInTurns } from './in-turns';

it.each([0, 1, 50, 51, 1234])(
  'writes %i items as one JSON text, from a list or its portions',
  async (length) => {
    const items = Array.from({ length }, (_, at) => ({ name: `台南 ${at}`, left: undefined }));
    const text = JSON.stringify({ items, more: { total: length } });
    for (const list of [items, inTurns(items, 70)]) {
      expect(String(await jsonInTurns({ items: list, left: undefined, more: { total: length } }))).toBe(text);
    }
  },
);
