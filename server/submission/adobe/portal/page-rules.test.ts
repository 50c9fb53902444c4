import { expect, test } from 'vitest';
import { neverListed, planSurplusDeletion } from './leftovers';
import { tellCopies } from './names';
import { namesInCsv } from './older/submit';
import { buildCleanupTargets, createOwnTileLedger } from './own-tiles';
import { parsePageContext } from './page-context';
import { matchReviewAssets } from './review-match';

const pageOf = (json: string) => `<script>window.__react_context__ = "${encodeURIComponent(json)}"</script>`;
const tile = (id: string, originalName: string) => ({ id, originalName });

test("a page's context gives its ten-digit ids, and a page without one is no empty list", () => {
  const json = String.raw`{"content":[{"id":12345678901,"originalName":"long.jpg"},{"id":1234567890,"x":1,"originalName":"Caf\u00e9.jpg"}]}`;
  expect(parsePageContext(pageOf(json))).toEqual([{ fileId: '1234567890', originalName: 'Café.jpg' }]);
  expect(parsePageContext(pageOf('{"content":[]}'))).toEqual([]);
  expect(parsePageContext(pageOf('[]'))).toBeNull();
  expect(parsePageContext('<h1>Sign in</h1>')).toBeNull();
});

test.each([
  ["once, so that one is the user's", [], { own: ['2'], surplus: [], shared: ['é.jpg'] }],
  ['again, so that it landed twice', ['é.jpg'], { own: ['1', '2'], surplus: ['3'], shared: [] }],
  ['once, and a file in other letter case again', ['É.jpg'], { own: ['2'], surplus: [], shared: ['é.jpg'] }],
])('two entries, their accents spelled differently, of a file that was sent %s', (_, sentAgain, told) => {
  const tiles = [tile('1', 'é.jpg'), tile('2', 'É.jpg'), tile('3', 'é.jpg'.normalize('NFD'))];
  // A list that shifts while it is read tells some of them again.
  const { own, surplus, shared } = tellCopies([...tiles, ...tiles], new Set(sentAgain));
  const idsOf = (some: typeof tiles) => some.map(({ id }) => id);
  expect({ own: idsOf(own), surplus: idsOf(surplus), shared }).toEqual(told);
});

test('only the id confirms; a namesake is merely reported', () => {
  const assets = ['1 A.JPG', '7 B.jpg', '7 b.jpg', '3 c.jpg'].map((entry) => {
    const [fileId = '', originalName = ''] = entry.split(' ');
    return { fileId, originalName };
  });
  const match = matchReviewAssets(assets, [
    { name: 'a.jpg', id: '1' },
    { name: 'b.jpg', id: '2' },
    { name: 'c.jpg', id: '' },
  ]);
  expect(Object.fromEntries(match.confirmed)).toEqual({ 'a.jpg': '1' });
  expect(Object.fromEntries(match.sameNameOtherIds)).toEqual({ 'b.jpg': ['7'], 'c.jpg': ['3'] });
});

test('only the first id of a clean-checked name is deleted, and never an accepted one', () => {
  const ledger = createOwnTileLedger();
  const tiles = [tile('1', 'own'), tile('2', 'accepted'), tile('3', 'unchecked'), tile('4', 'own')];
  ledger.recordTiles(tiles);
  const cleanChecked = new Set(['own', 'accepted', 'unseen']);
  const acceptedIds = new Set(['2']);
  expect(buildCleanupTargets([...cleanChecked, 'unchecked'], ledger, { cleanChecked, acceptedIds })).toEqual({
    targets: [{ name: 'own', id: '1' }],
    unchecked: ['unchecked'],
  });
  expect(planSurplusDeletion(tiles.slice(1), { cleanCheckedNames: cleanChecked, acceptedIds })).toEqual({
    toDelete: [tile('4', 'own')],
    logOnly: ['unchecked'],
  });
  expect(planSurplusDeletion(tiles).toDelete).toEqual([]);
});

test('a file that was identified or confirmed after all was not "never listed"', () => {
  const report = {
    notIngested: ['gone', 'late', 'shared'],
    unmatched: ['gone', 'slow'],
    identified: [{ deliveredName: 'slow' }],
    confirmed: new Map([['late', '1']]),
    shared: ['shared'],
  };
  expect(neverListed(report)).toEqual(['gone']);
});

test("a CSV's names are its first cells, however they are quoted", () => {
  const csv = '\uFEFFFilename,Title\r\na.jpg,"Two\r\nlines, really"\r\n"b, ""c"".jpg",x\r\n\r\n';
  expect(namesInCsv(csv)).toEqual(['a.jpg', 'b, "c".jpg']);
});
