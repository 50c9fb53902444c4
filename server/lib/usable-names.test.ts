import { expect, test } from 'vitest';
import { cleanName, receivedName } from './usable-names';

test.each([
  ['a:b*c', 'abc', 'abc'],
  ['Jan.', 'Jan.', 'Jan'],
  ['Smith & Co. ?', 'Smith & Co. ', 'Smith & Co'],
  ['..', '', ''],
  ['con', 'con', ''],
  ['Nul.2024', 'Nul.2024', ''],
  ['Contest', 'Contest', 'Contest'],
])('of the folder name "%s" remains "%s", and on Windows "%s"', (name, elsewhere, onWindows) => {
  expect([cleanName(name, 'linux'), cleanName(name, 'win32')]).toEqual([elsewhere, onWindows]);
});

test.each([
  ['what?.jpg', 'what.jpg'],
  ['?.jpg', 'unnamed.jpg'],
  ['aux.jpg', 'unnamed.jpg'],
  ['Smith & Co..jpg', 'Smith & Co..jpg'],
  ['a.jpg.', 'a.jpg'],
  ['?', 'unnamed'],
])('a file "%s" from another system is called "%s" on Windows', (name, onWindows) => {
  expect([receivedName(name, 'win32'), receivedName(name, 'darwin')]).toEqual([onWindows, name]);
});
