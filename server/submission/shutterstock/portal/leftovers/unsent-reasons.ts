/* From the data behind the Not submitted page to the reason why a file did not go. */
import type { FailureReason, PortalRule } from '../../../../../common/jobs/failure-reasons';
import { isRecord, textOf } from '../../../../../common/json';
import { shutterstockNameKey } from '../../../core/files/collision-guard';
import { sameNameKey } from '../../../core/same-name/same-name-guard';
import { type CsvRow, type CsvRowMap, MAX_KEYWORDS } from '../media';

const ILLEGAL_DESCRIPTION_CHARS = /[<>/&]/;
const MIN_DESCRIPTION_WORDS = 5;
const MIN_KEYWORDS = 7;

interface BucketRow {
  id: string;
  filename: string;
  created: string;
}

/** By record id, the portal's own verdict. False means that it refuses the record as it is. */
export type ValidationSeed = Record<string, unknown>;

/** By `sameNameKey`, the newest row of each name. */
export type BucketIndex = Map<string, { id: string; seed: unknown; created: string }>;

type PortalState = 'blocked' | 'not-submitted' | 'not-on-portal';

type UploadedMetadata = Pick<CsvRow, 'description' | 'keywords' | 'categories'>;

/** A payload of another shape never reads as an empty bucket. */
export function parseBucketPage(
  json: unknown,
): { rows: BucketRow[]; seed: ValidationSeed } | { unusable: string } {
  if (!isRecord(json)) return { unusable: 'payload is not an object' };
  if (!isRecord(json.pageProps)) return { unusable: 'payload has no pageProps' };
  const { data, validationStoreSeed: seed } = json.pageProps;
  if (!isRecord(data) || !Array.isArray(data.data))
    return { unusable: 'payload has no pageProps.data.data array' };
  const rows = data.data.filter(isRecord).map((row) => ({
    id: textOf(row.id),
    filename: textOf(row.originalFilename) || textOf(row.uploadedFilename),
    created: textOf(row.created),
  }));
  return { rows: rows.filter(({ id, filename }) => id && filename), seed: isRecord(seed) ? seed : {} };
}

export function indexBucket(rows: readonly BucketRow[], seed: ValidationSeed): BucketIndex {
  const index: BucketIndex = new Map();
  for (const { id, filename, created } of rows) {
    const held = index.get(sameNameKey(filename));
    if (held && Date.parse(held.created) >= Date.parse(created)) continue;
    index.set(sameNameKey(filename), { id, seed: seed[id], created });
  }
  return index;
}

export function portalStateFor(target: string, index: BucketIndex): PortalState {
  const entry = index.get(sameNameKey(target));
  if (!entry) return 'not-on-portal';
  return entry.seed === false ? 'blocked' : 'not-submitted';
}

/** Only the portal says that a file is blocked. The rules merely tell what may be wrong with it. */
export function classifyUnsent(
  state: PortalState | undefined,
  uploaded: UploadedMetadata | undefined,
): FailureReason {
  const rules = state === 'blocked' && uploaded ? evaluateRules(uploaded) : [];
  return { kind: state ?? 'unavailable', ...(rules.length > 0 && { rules }) };
}

/** One file that the portal refuses spoils every selection that holds it, so those that break a rule go last. */
export function doubtfulLast(names: readonly string[], rows: CsvRowMap): string[] {
  const isDoubtful = (name: string) => {
    const row = rows.get(shutterstockNameKey(name));
    const sent = row && { ...row, keywords: row.keywords.slice(0, MAX_KEYWORDS) };
    return !!sent && evaluateRules(sent).length > 0;
  };
  return [...names.filter((name) => !isDoubtful(name)), ...names.filter(isDoubtful)];
}

function evaluateRules({ description, keywords, categories }: UploadedMetadata): PortalRule[] {
  const findings: PortalRule[] = [];
  const illegal = ILLEGAL_DESCRIPTION_CHARS.exec(description)?.[0];
  if (illegal) findings.push({ rule: 'illegal-characters', detail: illegal });
  const words = description.split(/\s+/).filter(Boolean).length;
  if (words < MIN_DESCRIPTION_WORDS) findings.push({ rule: 'description-too-short', count: words });
  const count = new Set(keywords).size;
  if (count < MIN_KEYWORDS) findings.push({ rule: 'too-few-keywords', count });
  if (count > MAX_KEYWORDS) findings.push({ rule: 'too-many-keywords', count });
  if (categories.length === 0) findings.push({ rule: 'no-category' });
  return findings;
}
