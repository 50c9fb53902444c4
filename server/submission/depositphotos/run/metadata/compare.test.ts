import { expect, it } from 'vitest';
import { normaliseItem, type PortalItem } from '../../portal/unfinished';
import { classifyCandidates, verifyApplied } from './compare';

const row = {
  filename: 'a.jpg',
  description: 'Café’s door',
  keywords: ['Zürich', 'red, old'],
  editorial: false,
};
const SENT = { description: "Cafe's door", keywords: ['zurich', 'Red', 'old'] };
const indexOf = (item: Partial<PortalItem>) => new Map([['a.jpg', [{ ...normaliseItem({}), ...item }]]]);
const others = (length: number) => Array.from({ length }, (_, at) => `k${at}`);

it.each<[Partial<PortalItem>, string]>([
  [{ description: ' ', keywords: ['ZURICH', ...others(47)] }, 'rows'],
  [{ keywords: others(48) }, 'keywordOverflow'],
  [{ description: "Cafe's door\u00a0", keywords: [...SENT.keywords, 'more'] }, 'alreadyMatching'],
  [{ ...SENT, editorial: true }, 'flags'],
  [{ ...SENT, keywords: ['zurich'], editorial: true }, 'alreadyDifferent'],
  [{ ...SENT, description: 'A rally', editorial: true }, 'alreadyDifferent'],
])('sorts item %# into one list', (item, list) => {
  const sorted = classifyCandidates(['a.jpg'], indexOf(item), new Map([['a.jpg', row]]));
  expect(Object.entries(sorted).flatMap(([name, { length }]) => (length > 0 ? name : []))).toEqual([list]);
});

it('corrects Editorial beside other text only on what this run has sent', () => {
  const index = indexOf({ ...SENT, description: 'Café’s door', editorial: true });
  const flagsOf = (sent: string[]) =>
    classifyCandidates(['a.jpg'], index, new Map([['a.jpg', row]]), sent).flags;
  expect([flagsOf([]), flagsOf(['a.jpg'])]).toEqual([
    [],
    [{ name: 'a.jpg', editorial: false, textMatches: false }],
  ]);
});

it('keeps a row out of the CSV whose commas make more than 50 keywords', () => {
  const rows = new Map([['a.jpg', { ...row, keywords: [...others(49), 'Paris, France'] }]]);
  expect(classifyCandidates(['a.jpg'], indexOf({}), rows)).toMatchObject({
    rows: [],
    keywordOverflow: ['a.jpg'],
  });
});

it.each<[Partial<PortalItem>, boolean, boolean]>([
  [{}, false, true],
  [{ description: "Cafe's door " }, false, false],
  [{ nudity: true }, false, false],
  [{ editorial: true }, false, false],
  [{ keywords: [...SENT.keywords, 'more'] }, false, false],
  [{ keywords: [...SENT.keywords, 'more'] }, true, true],
])('reads back %j (had keywords: %s)', (change, hadKeywords, passes) => {
  expect(verifyApplied({ row, hadKeywords }, indexOf({ ...SENT, ...change }))).toBe(passes);
});
