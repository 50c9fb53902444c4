import { expect, test } from 'vitest';
import { sanitizeFilename } from './file-names';

test.each([
  ['My photo.JPG', 'My_photo.jpg'],
  ['a \t_b.final.MP4', 'a_bfinal.mp4'],
  ['Zürich-01', 'Zrich-01'],
  ['香港.jpg', 'unnamed.jpg'],
  ['.jpg', 'jpg'],
])('%s becomes %s for the agencies', (name, safe) => {
  expect(sanitizeFilename(name)).toBe(safe);
});
