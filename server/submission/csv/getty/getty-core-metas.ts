import { basename } from 'node:path';
import { withoutCameraDescription } from '../../../../common/library/own-texts';
import { shootDateToRaw } from '../../../../common/library/shoot-date';
import { resolveShootDatesForFiles } from '../../../services/metadata/dates/shoot-date-resolution';
import { parseKeywords } from '../../../services/metadata/metadata-row';
import { prepared } from '../../../services/storage/database';
import { type HeldPath, type Holder, placeNow } from '../../../services/storage/moved-files';
import { storedForm } from '../../../services/storage/stored-paths';

/** What Getty is told of a file, through its API and in the CSV for photos. What is not known is empty. */
export interface GettyMeta {
  filename: string;
  title: string;
  description: string;
  keywords: readonly string[];
  country: string;
  /** The local shoot day as midnight UTC. */
  dateRaw?: string;
  shotSpeed?: string | null;
}

/** From where the files are now, under the names that Getty got: they may have been renamed since their upload. */
export async function readGettyMetas(paths: readonly HeldPath[], holder?: Holder): Promise<GettyMeta[]> {
  const placesNow = () => paths.map((path) => placeNow(holder, path));
  const places = placesNow();
  const dates = await resolveShootDatesForFiles(places);
  if (placesNow().some((place, at) => place !== places[at])) return readGettyMetas(paths, holder);
  return places.map((place, at) => {
    const row = readGettyRow(place);
    return {
      filename: basename(paths[at]!),
      title: row?.title?.trim() ?? '',
      description: row?.description?.trim() ?? '',
      keywords: parseKeywords(row?.keywords ?? null).map(String),
      country: row?.country?.trim() ?? '',
      dateRaw: shootDateToRaw(dates.get(place)),
      shotSpeed: row?.shot_speed,
    };
  });
}

type GettyRow = Record<'title' | 'description' | 'country' | 'shot_speed' | 'keywords', string | null>;

/** The index's own date is left out on purpose: it is no shoot date. */
export function readGettyRow(path: string): GettyRow | undefined {
  const row = prepared<GettyRow>(
    'SELECT title, description, country, shot_speed, keywords FROM image_metadata WHERE file_path = ?',
  ).get(storedForm(path));
  return row && withoutCameraDescription(row);
}
