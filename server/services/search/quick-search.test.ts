import { afterAll, beforeAll, expect, test } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { closeDatabase } from '../storage/database';
import { searchFiles } from './quick-search';

beforeAll(() => {
  const db = openMemoryDatabase();
  db.exec(`
    WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 6000)
      INSERT INTO image_metadata (file_path, file_mtime) SELECT '/lib/beach/' || i || '.jpg', 0 FROM n;
    INSERT INTO image_metadata (file_path, file_mtime) VALUES
      ('/lib/other/Beach_1.jpg', 0), ('/lib/other/beachX1.jpg', 0), ('/lib/other/Übung.jpg', 0),
      ('/lib/mac/Zu\u0308rich’s close\u2011up.jpg', 0), ('/lib/.0b9ffb2c-5d53-4d52-8e0a-6a4b3f6c1d2e.jpg', 0);
    INSERT INTO image_metadata (file_path, file_mtime) VALUES
      ('/lib/My.photoslibrary/private.jpg', 0), ('/lib/Old.aplibrary/Masters/private.jpg', 0);
    INSERT INTO workspaces (path, name) VALUES ('/lib', ''), ('/lib/Old.aplibrary/Masters', '');
    INSERT INTO adobe_submissions (file_path, status, file_id) VALUES
      ('/lib/other/beach_1.jpg', 'submitted', '424242'), ('/lib/other/Übung.jpg', 'submitted', '7777777'),
      ('/lib/.0b9ffb2c-5d53-4d52-8e0a-6a4b3f6c1d2e.jpg', 'submitted', '5555555');
    INSERT INTO shutter_submissions (file_path, status, file_id) VALUES
      ('/lib/other/beach_1.jpg', 'submitted', '7777777'), ('/lib/beach/1.jpg', 'submitted', '');
    INSERT INTO getty_submissions (file_path, status, file_id) VALUES ('/lib/beach/2.jpg', 'submitted', '999999');
  `);
});

afterAll(closeDatabase);

test.each([
  ['424242', ['adobe_id /lib/other/beach_1.jpg']],
  ['7777777', ['adobe_id /lib/other/Übung.jpg', 'shutterstock_id /lib/other/beach_1.jpg']],
  ['beach', ['filename /lib/other/Beach_1.jpg', 'filename /lib/other/beachX1.jpg']],
  ['BEACH_', ['filename /lib/other/Beach_1.jpg']],
  ['übung', ['filename /lib/other/Übung.jpg']],
  ["ZÜRICH'S close-up", ['filename /lib/mac/Zu\u0308rich’s close\u2011up.jpg']],
  ['999999', []],
  // A working copy of this program.
  ['5d53', []],
  ['5555555', []],
  ['b', []],
  // Somebody else's library is passed over, unless the user has opened a folder in it.
  ['private', ['filename /lib/Old.aplibrary/Masters/private.jpg']],
  // One character may be a whole word.
  ['Ü', ['filename /lib/mac/Zu\u0308rich’s close\u2011up.jpg', 'filename /lib/other/Übung.jpg']],
])('%s', async (query, found) => {
  const results = await searchFiles(query);
  expect(results.map(({ matchType, filePath }) => `${matchType} ${filePath}`)).toEqual(found);
});

test('shows at most fifty, with the ids of both agencies', async () => {
  expect(await searchFiles('.jpg')).toHaveLength(50);
  expect((await searchFiles('424242'))[0]).toEqual({
    filename: 'beach_1.jpg',
    folderPath: '/lib/other',
    filePath: '/lib/other/beach_1.jpg',
    adobeId: '424242',
    shutterstockId: '7777777',
    matchType: 'adobe_id',
  });
  expect((await searchFiles('1.jpg', 1))[0]?.shutterstockId).toBeNull();
});
