import { expect, it } from 'vitest';
import { getMediaType } from './media-types';

it.each([
  ['.JPG', 'photo'],
  ['.TIF', 'photo'],
  ['.CR3', 'raw'],
  ['.MKV', 'video'],
  ['.wmv', null],
  ['.heic', null],
  ['.', null],
  ['', null],
])('knows %j as %s', (ext, type) => {
  expect(getMediaType(ext)).toBe(type);
});
