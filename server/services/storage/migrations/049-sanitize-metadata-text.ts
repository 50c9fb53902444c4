import { sanitizeMetadataText } from '../../../../common/library/metadata-text';
import type { Migration } from '../migrate';

interface Row {
  file_path: string;
  title: string;
  description: string;
  keywords: string;
}

export const migration049: Migration = {
  version: 49,
  description: 'Remove CSV-hostile characters from existing image_metadata title, description and keywords',
  up(db) {
    const update = db.prepare(
      'UPDATE image_metadata SET title = ?, description = ?, keywords = ? WHERE file_path = ?',
    );
    for (const row of db.prepare<[], Row>(SUSPECTS).all()) {
      const stored = parseList(row.keywords);
      if (!stored) continue;
      const title = sanitizeMetadataText(row.title);
      const description = sanitizeMetadataText(row.description);
      const keywords = JSON.stringify(
        stored
          .filter((keyword) => typeof keyword === 'string')
          .map(sanitizeMetadataText)
          .filter((keyword) => keyword !== ''),
      );
      if (title === row.title && description === row.description && keywords === row.keywords) continue;
      update.run(title, description, keywords, row.file_path);
    }
  },
};

/** Rows that may hold a double quote or a line break; in the JSON of the keywords these stand escaped. */
const SUSPECTS = String.raw`
  SELECT file_path, title, description, keywords
  FROM (
    SELECT
      file_path,
      COALESCE(title, '') AS title,
      COALESCE(description, '') AS description,
      COALESCE(keywords, '[]') AS keywords
    FROM image_metadata
  )
  WHERE instr(title, '"') OR instr(title, char(10)) OR instr(title, char(13))
    OR instr(description, '"') OR instr(description, char(10)) OR instr(description, char(13))
    OR instr(keywords, '\"') OR instr(keywords, '\n') OR instr(keywords, '\r')
    OR instr(keywords, char(10)) OR instr(keywords, char(13))
`;

function parseList(json: string): unknown[] | null {
  try {
    const value: unknown = JSON.parse(json);
    return Array.isArray(value) ? value : null;
  } catch {
    return null;
  }
}
