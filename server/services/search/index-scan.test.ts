import { afterAll, expect, test } from 'vitest';
import { openMemoryDatabase } from '../../../tests/memory-database';
import { closeDatabase } from '../storage/database';
import { scanIndex } from './index-scan';

afterAll(closeDatabase);

test('days of few photos do not make it read the import after them in one piece', async () => {
  openMemoryDatabase().exec(`
    WITH RECURSIVE n (i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < 29999)
      INSERT INTO image_metadata (rowid, file_path, file_mtime)
        SELECT 1700000000000 + min(i / 40, 30) * 86400000 + i, '/lib/' || i || '.jpg', 0 FROM n`);
  const portions: number[] = [];
  for await (const rows of scanIndex(['file_path'], { sql: 'TRUE', values: [] })) portions.push(rows.length);
  expect(portions.slice(0, 30)).toEqual(Array(30).fill(40));
  expect(portions[30]).toBe(2000);
  expect(portions.reduce((sum, count) => sum + count)).toBe(30_000);
});
