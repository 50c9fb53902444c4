import type { ModelRelease } from '../../../common/releases/models';
import { getDb, prepared } from '../storage/database';

export type NewRelease = Omit<ModelRelease, 'id' | 'enabled' | 'createdAt'>;

type ReleaseRow = Omit<ModelRelease, 'enabled'> & { enabled: number };

const COLUMNS = `id, model_id AS modelId, purpose, shoot_date AS shootDate, shoot_country AS shootCountry,
  shoot_state_province AS shootStateProvince, date_signed AS dateSigned, file_name AS fileName, format, origin,
  enabled, created_at AS createdAt`;

export function createRelease(release: NewRelease): ModelRelease {
  const row = prepared<ReleaseRow>(
    `INSERT INTO model_releases
       (model_id, purpose, shoot_date, shoot_country, shoot_state_province, date_signed, file_name, format, origin)
     VALUES
       (@modelId, @purpose, @shootDate, @shootCountry, @shootStateProvince, @dateSigned, @fileName, @format, @origin)
     RETURNING ${COLUMNS}`,
  ).get(release);
  return toRelease(row as ReleaseRow);
}

/** The newest shoot first. */
export function listReleasesForModel(modelId: number): ModelRelease[] {
  const sql = `SELECT ${COLUMNS} FROM model_releases WHERE model_id = ? ORDER BY shoot_date DESC, id DESC`;
  return prepared<ReleaseRow>(sql).all(modelId).map(toRelease);
}

/** The first row of each model is the one that counts. */
export function listReleasesByFileName(fileName: string): ModelRelease[] {
  const sql = `SELECT ${COLUMNS} FROM model_releases WHERE file_name = ? ORDER BY model_id, id DESC`;
  return prepared<ReleaseRow>(sql).all(fileName).map(toRelease);
}

export function setReleaseEnabled(id: number, enabled: boolean): ModelRelease | null {
  const sql = `UPDATE model_releases SET enabled = ? WHERE id = ? RETURNING ${COLUMNS}`;
  const row = prepared<ReleaseRow>(sql).get(enabled ? 1 : 0, id);
  return row ? toRelease(row) : null;
}

/** Drops the rows whose document is gone, and all but the newest of those that name one. Gives the rest. */
export function reconcileReleasesForModel(
  modelId: number,
  exists: (release: ModelRelease) => boolean,
): ModelRelease[] {
  const releases = listReleasesForModel(modelId);
  const seen = new Set<string>();
  const doomed = new Set<number>();
  for (const release of [...releases].sort((a, b) => b.id - a.id)) {
    if (seen.has(release.fileName) || !exists(release)) doomed.add(release.id);
    else seen.add(release.fileName);
  }
  if (doomed.size > 0) {
    getDb().transaction(() => {
      for (const id of doomed) prepared('DELETE FROM model_releases WHERE id = ?').run(id);
    })();
  }
  return releases.filter(({ id }) => !doomed.has(id));
}

export function countReleaseDocuments(): number {
  const sql = 'SELECT COUNT(*) AS count FROM (SELECT DISTINCT model_id, file_name FROM model_releases)';
  return prepared<{ count: number }>(sql).get()?.count ?? 0;
}

function toRelease(row: ReleaseRow): ModelRelease {
  return { ...row, enabled: row.enabled !== 0 };
}
