/* The words of the portal's lists: an entry, its states, its categories. */
import { isRecord } from '../../../../../common/json';
import { resolveAdobeCategory } from '../../../csv/formats/adobe-categories';

export const ADOBE_STATUS_READY_TO_SUBMIT = 'state_data_complete';

/** In the order of the CSV's category numbers. */
const ADOBE_CATEGORY_TREE_IDS = [
  10001, 10092, 10162, 10209, 10235, 10255, 10283, 10432, 10486, 10556, 10584, 10631, 10683, 10733, 10778,
  10797, 10834, 10868, 10927, 10958, 10988,
];

export interface AdobeIdentity {
  id: number;
  uuid: string;
}

export interface AdobeListEntry extends AdobeIdentity {
  originalName: string;
  status: string;
  category: number | null;
  contentType: number | null;
  language: number | null;
  isIcon: boolean;
  iconType: string | null;
  premiumLevelId: number;
  isIncludedInSubmission: boolean | null;
  countryId: number | null;
}

/** A row without an identity is dropped, so that it does not cost the others their save. */
export function readAdobeListEntries(body: unknown): AdobeListEntry[] {
  return rowsOf(body).flatMap((row) => {
    const [id, uuid, originalName] = [numberOf(row.id), textOf(row.uuid), textOf(row.originalName)];
    if (id === null || !uuid || !originalName) return [];
    return {
      id,
      uuid,
      originalName,
      status: textOf(row.status) ?? '',
      category: numberOf(row.category),
      contentType: numberOf(row.contentType),
      language: numberOf(row.language),
      isIcon: row.isIcon === true,
      iconType: textOf(row.iconType),
      premiumLevelId: numberOf(row.premiumLevelId) ?? 0,
      isIncludedInSubmission:
        typeof row.isIncludedInSubmission === 'boolean' ? row.isIncludedInSubmission : null,
      countryId: numberOf(row.countryId),
    };
  });
}

export function rowsOf(body: unknown): Record<string, unknown>[] {
  return isRecord(body) && Array.isArray(body.content) ? body.content.filter(isRecord) : [];
}

export function resolveCategoryTreeId(name: string, catalogue?: unknown): number | null {
  const place = resolveAdobeCategory(name) - 1;
  const known = ADOBE_CATEGORY_TREE_IDS[place] ?? null;
  const rows: unknown[] = Array.isArray(catalogue) ? catalogue : [];
  const listed = rows.map((row) => (isRecord(row) ? Number(row.treeId) : 0));
  const live = listed[place] ?? 0;
  // The portal may add a category, or sort them anew: the place counts only once the known id is gone.
  if (!(live > 0) || listed.some((id) => id === known)) return known;
  // Another one has moved up: without a category, the portal sends nothing to review.
  return ADOBE_CATEGORY_TREE_IDS.includes(live) ? null : live;
}

function numberOf(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) ? value : null;
}

function textOf(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}
