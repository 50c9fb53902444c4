import { comparable } from '../../../../common/library/search';
import type { GridSearchScope } from '../../../lib/view/grid-view-state';
import type { ListedFile } from './filter';

/** What the search box can look at, in the order of its options. */
export const SEARCHED_FIELDS = [
  { name: 'filename', labelKey: 'grid.field.filename', textOf: (file) => file.name },
  { name: 'adobeFileId', labelKey: 'grid.field.adobeId', textOf: (file) => file.adobeFileId },
  { name: 'shutterstockFileId', labelKey: 'grid.field.shutterId', textOf: (file) => file.shutterstockFileId },
  { name: 'gettyFileId', labelKey: 'grid.field.gettyId', textOf: (file) => file.gettyFileId },
  { name: 'title', labelKey: 'grid.field.title', textOf: (file) => file.title },
  { name: 'description', labelKey: 'grid.field.description', textOf: (file) => file.description },
  { name: 'keywords', labelKey: 'grid.field.keywords', textOf: (file) => file.keywords?.join(FIELD_END) },
] as const satisfies {
  name: keyof GridSearchScope;
  labelKey: string;
  textOf: (file: ListedFile) => string | null | undefined;
}[];

/** Nobody can type it into the search box, so no match reaches from one field or keyword into the next. */
const FIELD_END = '\n';

/** The query is taken as typed, blanks at its ends included; one of nothing but blanks is none. */
export function searchFiles<File extends ListedFile>(
  files: File[],
  query: string,
  scope: GridSearchScope,
): File[] {
  if (!hasSearchText(query)) return files;
  const sought = comparable(query);
  const textOf = searchTexts(scope);
  return files.filter((file) => textOf(file).includes(sought));
}

export function hasSearchText(query: string): boolean {
  return query.trim() !== '';
}

/** Joining and lower-casing all texts takes far longer than looking through them; files do not change in place. */
const textsOfScope = new WeakMap<GridSearchScope, WeakMap<ListedFile, string>>();

function searchTexts(scope: GridSearchScope): (file: ListedFile) => string {
  const texts = textsOfScope.get(scope) ?? new WeakMap<ListedFile, string>();
  textsOfScope.set(scope, texts);
  const fields = SEARCHED_FIELDS.filter(({ name }) => scope[name]);
  return (file) => {
    let text = texts.get(file);
    if (text === undefined) {
      text = comparable(fields.map(({ textOf }) => textOf(file) ?? '').join(FIELD_END));
      texts.set(file, text);
    }
    return text;
  };
}
