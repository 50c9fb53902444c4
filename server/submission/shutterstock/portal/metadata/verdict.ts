/* Whether the portal holds, for each file, what a submit needs. It does not always apply what the CSV carried. */
import { isRecord } from '../../../../../common/json';
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import { shutterstockDescription } from '../../../csv/csv-generator';
import {
  type CsvRow,
  type CsvRowMap,
  groupByNameKey,
  idOf,
  namedRecords,
  type PortalMediaRecord,
} from '../media';
import { formatReleaseIds, releasesToAttach } from './release-ids';

export interface MatchScope {
  /** Copies that the portal has accepted and still lists. They are never matched. */
  acceptedIds?: ReadonlySet<string>;
  /** By file name, the record that is known to be this upload's own. */
  ownRecordIds?: ReadonlyMap<string, string>;
}

export interface Verdict {
  name: string;
  ok: boolean;
  /** A write can supply what is missing. */
  repairable: boolean;
  /** For the user. Empty when `ok`. */
  reason: string;
  sameName: boolean;
}

interface ClassifyInput extends MatchScope {
  targets: readonly string[];
  records: readonly PortalMediaRecord[];
  csvRows: CsvRowMap;
  checkReleases?: boolean;
}

type Match = PortalMediaRecord | 'same-name' | undefined;

/** Of two records with one name neither wins, unless one is known to be the file's. */
export function recordMatcher(
  records: readonly PortalMediaRecord[],
  { acceptedIds, ownRecordIds }: MatchScope,
): (name: string) => Match {
  const counted = namedRecords(records).filter((record) => !acceptedIds?.has(idOf(record)));
  const byId = new Map<string | undefined, PortalMediaRecord>(
    counted.map((record) => [idOf(record), record]),
  );
  const byKey = groupByNameKey(counted);
  return (name) => {
    const namesakes = byKey.get(shutterstockNameKey(name)) ?? [];
    return byId.get(ownRecordIds?.get(name)) ?? (namesakes.length > 1 ? 'same-name' : namesakes[0]);
  };
}

export function classifyTargets(input: ClassifyInput): Verdict[] {
  const { targets, records, csvRows, checkReleases = true } = input;
  const match = recordMatcher(records, input);
  return targets.map((name) => ({
    name,
    ok: false,
    repairable: false,
    reason: '',
    sameName: false,
    ...judge(match(name), csvRows.get(shutterstockNameKey(name)), checkReleases),
  }));
}

/**
 * The marks that the card was to get, and has not. Only a CSV can set them: without them the file would go out as an
 * ordinary photo. Where the list does not tell, its category does, for a row of the CSV is taken whole or not at all.
 */
export function findLostMarks(card: PortalMediaRecord, row: CsvRow): string[] {
  const wasRowTaken = readCategoryNames(card.categories)?.length !== 0;
  const isSet = (mark: unknown) => (typeof mark === 'boolean' ? mark : wasRowTaken);
  return [
    row.editorial && !isSet(card.isEditorial) ? 'Editorial' : [],
    row.illustration && !isSet(card.isIllustration) ? 'Illustration' : [],
  ].flat();
}

/** Names, or ids as texts. Null for a shape that cannot be read. */
export function readCategoryNames(raw: unknown): string[] | null {
  if (raw === undefined || raw === null) return [];
  if (!Array.isArray(raw)) return null;
  const names = raw.map((member: unknown) => (isRecord(member) ? member.name : member));
  return names.every((name) => typeof name === 'string') ? names : null;
}

/** None where the portal would refuse it: a photo brings the text of its file along. */
export function descriptionOf({ description }: PortalMediaRecord): string {
  const text = typeof description === 'string' ? description.trim() : '';
  return text === shutterstockDescription(text) ? text : '';
}

export function keywordsOf({ keywords }: PortalMediaRecord): readonly unknown[] {
  return Array.isArray(keywords) ? keywords : [];
}

function judge(record: Match, row: CsvRow | undefined, checkReleases: boolean): Partial<Verdict> {
  if (record === 'same-name') return { reason: 'another card on Shutterstock has this name', sameName: true };
  // Not listed yet: a matter of time, not of metadata.
  if (!record) return { ok: true };
  const categories = readCategoryNames(record.categories);
  if (!categories) return { reason: 'the portal reported its categories in an unrecognised shape' };
  const lacksCategory = categories.length === 0;
  if (lacksCategory && !row?.categories.length) {
    return { reason: 'no category on the portal and none in the uploaded CSV' };
  }

  const releases = checkReleases ? releasesToAttach(record, row) : [];
  const missing = [
    lacksCategory && 'categories',
    descriptionOf(record) === '' && row?.description.trim() && 'description',
    keywordsOf(record).length === 0 && row?.keywords.length && 'keywords',
    releases.length > 0 && formatReleaseIds(releases),
  ].filter(Boolean);
  if (missing.length === 0) return { ok: true };
  return { repairable: true, reason: `missing on the portal: ${missing.join(', ')}` };
}
