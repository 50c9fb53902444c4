/* What the user changes in a file after its CSV has left. What he changes on the portal itself has the last word. */
import { type CsvRow, MAX_KEYWORDS, type PortalMediaRecord } from '../media';
import { resolveCategoryIds } from './category-ids';
import { descriptionOf, keywordsOf, readCategoryNames } from './verdict';

/** Of a card or a row, in a form that can be compared. */
interface Texts {
  description: string;
  keywords: string;
  categories: string;
  mature: boolean;
}

export interface Correction {
  /** The card without what the CSV gave it, so that the row fills the gaps. */
  card: PortalMediaRecord;
  row: CsvRow;
  /** What must no longer stand there afterwards. */
  outdated: Partial<Texts>;
}

/** The marks that only a CSV can set. */
export function changedMarks(told: CsvRow, row: CsvRow): string[] {
  const marks = { Editorial: 'editorial', Illustration: 'illustration' } as const;
  return Object.entries(marks).flatMap(([mark, field]) => (told[field] === row[field] ? [] : mark));
}

/** Whether the card is as the CSV has left it, but for keywords of the portal's own. */
function isAsTold(card: PortalMediaRecord, told: CsvRow, isVideo: boolean): boolean {
  const added = new Set<unknown>(addedKeywords(card, told));
  const keywords = keywordsOf(card).filter((word) => !added.has(word));
  const given = textsOfRow(told, isVideo);
  const [held, ofCsv] = [card, { ...card, keywords }].map((one) => textsOfCard(one, isVideo)) as [
    Texts,
    Texts,
  ];
  return fieldsOf(given).every((field) => held[field] === '' || ofCsv[field] === given[field]);
}

/** Nothing for a card that needs none, or that somebody has changed on the portal. */
export function correctionOf(
  card: PortalMediaRecord,
  told: CsvRow,
  row: CsvRow,
  isVideo: boolean,
): Correction | undefined {
  const [given, wanted, held] = [
    textsOfRow(told, isVideo),
    textsOfRow(row, isVideo),
    textsOfCard(card, isVideo),
  ];
  const changed = fieldsOf(given).filter((field) => given[field] !== wanted[field]);
  if (changed.length === 0 || !isAsTold(card, told, isVideo)) return undefined;
  return {
    card: { ...card, description: '', keywords: [], categories: [], isAdult: false },
    row: { ...row, keywords: [...row.keywords, ...addedKeywords(card, told)] },
    outdated: Object.fromEntries(changed.map((field) => [field, held[field]])),
  };
}

export function hasTaken(card: PortalMediaRecord, { outdated }: Correction, isVideo: boolean): boolean {
  const held = textsOfCard(card, isVideo);
  return fieldsOf(outdated).every((field) => held[field] !== outdated[field]);
}

function addedKeywords(card: PortalMediaRecord, { keywords }: CsvRow): string[] {
  const told = new Set(keywords.map(plain));
  return keywordsOf(card).filter(
    (word): word is string => typeof word === 'string' && !told.has(plain(word)),
  );
}

function textsOfRow({ description, keywords, categories, mature }: CsvRow, isVideo: boolean): Texts {
  return {
    description: clean(description),
    keywords: listOf(keywords.slice(0, MAX_KEYWORDS)),
    categories: listOf(resolveCategoryIds(categories, isVideo).ids),
    mature,
  };
}

function textsOfCard(card: PortalMediaRecord, isVideo: boolean): Texts {
  const names = readCategoryNames(card.categories) ?? [];
  const { ids, unresolved } = resolveCategoryIds(names, isVideo);
  return {
    description: clean(descriptionOf(card)),
    keywords: listOf(keywordsOf(card)),
    // The portal may give ids in place of names.
    categories: listOf([...ids, ...unresolved]),
    mature: card.isAdult === true,
  };
}

const fieldsOf = (texts: Partial<Texts>) => Object.keys(texts) as (keyof Texts)[];
const clean = (text: string) => text.normalize().replace(/\s+/g, ' ').trim();
const plain = (word: unknown) => clean(`${word}`).toLowerCase();
const listOf = (words: readonly unknown[]) => [...new Set(words.map(plain))].sort().join();
