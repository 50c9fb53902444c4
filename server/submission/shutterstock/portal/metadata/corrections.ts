/* What the user changes in a file after its CSV has left. What he changes on the portal itself has the last word. */
import { type CsvRow, MAX_KEYWORDS, type PortalMediaRecord } from '../media';
import { resolveCategoryIds } from './category-ids';
import { descriptionOf, keywordsOf, readCategoryNames } from './verdict';

export interface Correction {
  /** The card without what the CSV gave it, so that the row fills the gaps. */
  card: PortalMediaRecord;
  /** With the keywords that the card has from elsewhere. */
  row: CsvRow;
}

/** The marks that only a CSV can set. */
export function changedMarks(told: CsvRow, row: CsvRow): string[] {
  return [
    told.editorial === row.editorial ? [] : 'Editorial',
    told.illustration === row.illustration ? [] : 'Illustration',
  ].flat();
}

/** Nothing for a card that needs none, or that somebody has changed on the portal. */
export function correctionOf(
  card: PortalMediaRecord,
  told: CsvRow,
  row: CsvRow,
  isVideo: boolean,
): Correction | undefined {
  const textsOf = ({ description, keywords, categories, mature }: CsvRow) =>
    JSON.stringify([description, keywords, categories, mature]);
  if (textsOf(told) === textsOf(row) || !holds(card, told, isVideo)) return undefined;
  const ofCsv = told.keywords.map(plain);
  const added = keywordsOf(card).map(String);
  return {
    card: {
      ...card,
      description: '',
      keywords: [],
      categories: [],
      isAdult: !told.mature && card.isAdult,
    },
    row: { ...row, keywords: [...row.keywords, ...added.filter((word) => !ofCsv.includes(plain(word)))] },
  };
}

export function hasTaken(card: PortalMediaRecord, { row }: Correction, isVideo: boolean): boolean {
  const wanted = row.keywords.map(plain);
  return holds(card, row, isVideo) && keywordsOf(card).every((word) => wanted.includes(plain(word)));
}

/** Whether what the card has is the row's. It may have more keywords. */
function holds(card: PortalMediaRecord, row: CsvRow, isVideo: boolean): boolean {
  const description = clean(descriptionOf(card));
  const keywords = keywordsOf(card).map(plain);
  const categories = readCategoryNames(card.categories) ?? [];
  const idsOf = (names: readonly string[]) => {
    const { ids, unresolved } = resolveCategoryIds(names, isVideo);
    // The portal may give ids in place of names.
    return [...ids, ...unresolved].sort().join();
  };
  return (
    (!description || description === clean(row.description)) &&
    (keywords.length === 0 ||
      row.keywords.slice(0, MAX_KEYWORDS).every((word) => keywords.includes(plain(word)))) &&
    (categories.length === 0 || idsOf(categories) === idsOf(row.categories))
  );
}

const clean = (text: unknown) => `${text}`.normalize().replace(/\s+/g, ' ').trim();
const plain = (word: unknown) => clean(word).toLowerCase();
