import { expect, test } from 'vitest';
import { parseCoordinates } from './coordinates';

const PLACE = { lat: 25.631201, lon: 100.214975 };
const DMS = { lat: 25 + 37 / 60 + 52.3 / 3600, lon: 100 + 12 / 60 + 53.9 / 3600 };

test.each([
  ['25.631201, 100.214975', PLACE],
  [' 25.631201 100.214975 ', PLACE],
  ['25.631201N, 100.214975E', PLACE],
  ['25.6S 100.2W', { lat: -25.6, lon: -100.2 }],
  ['-25.6N, 10E', { lat: 25.6, lon: 10 }],
  ['4,5', { lat: 4, lon: 5 }],
  ['25,100', { lat: 25, lon: 100 }],
  ['47,376887, 8,541694', { lat: 47.376887, lon: 8.541694 }],
  ['48,85° N, 2,35° E', { lat: 48.85, lon: 2.35 }],
  [`25°37'52.3"N 100°12'53.9"E`, DMS],
  ['100°12’53.9”E, 25°37′52.3″n', DMS],
  [`25°75'N 10°W`, { lat: 26.25, lon: -10 }],
  [`25°N 26°N`, null],
  [`25°N 10°E 11°E`, null],
  ['95, 10', null],
  ['10, 190', null],
  ['.5, 10', null],
  ['sunset, beach', null],
  ['', null],
])('%s', (text, coordinates) => {
  expect(parseCoordinates(text)).toEqual(coordinates);
});
