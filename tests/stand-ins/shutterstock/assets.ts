/* How a file becomes a card, gets its metadata and leaves the Not submitted page. */
import { parse } from 'csv-parse/sync';
import { categoryOfCsv } from './categories';
import { type Asset, type MediaType, type Place, portalNow, type ShutterstockState } from './state';

const CSV_NAME = 'shutterstock.csv';
const CSV_HEADER = 'Filename,Description,Keywords,Categories,Editorial,Mature content,illustration';
const PHOTO = /\.(jpe?g|png|tiff?)$/i;
const VIDEO = /\.(mp4|mov|avi|mkv)$/i;
const MAX_KEYWORDS = 50;
/** No description may have them. */
export const BARRED_SIGNS = /[<>/&]/;
/** A double landing is stamped clearly after the upload began, also when a test skips the pauses. */
const SECOND_LANDING_MS = 5000;
const REVIEWED: Place[] = ['approved', 'catalog', 'rejected', 'returned'];

export function addAsset(state: ShutterstockState, name: string, fields: Partial<Asset> = {}): Asset {
  const now = portalNow(state);
  const { place = 'not-submitted' } = fields;
  const asset: Asset = {
    id: `${state.nextId++}`,
    mediaId: place === 'not-submitted' ? undefined : `${state.nextMediaId++}`,
    type: VIDEO.test(name) ? 'video' : 'photo',
    place,
    originalFilename: name.normalize(),
    description: '',
    keywords: [],
    categories: [],
    releases: [],
    isAdult: false,
    isEditorial: false,
    isIllustration: false,
    reasons: [],
    uploadedAt: now,
    updatedAt: now,
    reviewedAt: REVIEWED.includes(place) ? now : undefined,
    arrivesAfter: 0,
    lingers: 0,
    reviewListedAfter: 0,
    ...fields,
  };
  state.assets.push(asset);
  return asset;
}

/** A whole file in the root of the FTPS server, with the time at which it came there. */
export function receive(state: ShutterstockState, name: string, at: number, read: () => string): void {
  const { plays, delays } = state;
  if (name === CSV_NAME) importCsv(state, read());
  if (!(PHOTO.test(name) || VIDEO.test(name)) || plays.lost?.includes(name)) return;
  const arrivesAfter = plays.late?.[name] ?? delays.arrival;
  const isDoubled = plays.twice?.includes(name);
  const uploadedAt = at + (isDoubled ? SECOND_LANDING_MS : 0);
  addAsset(state, name, { arrivesAfter, uploadedAt });
  if (isDoubled) addAsset(state, name, { arrivesAfter, uploadedAt });
}

/** A row fills every waiting card of its name, whoever sent it. A file that is not well formed fills none. */
function importCsv(state: ShutterstockState, text: string): void {
  const [header, ...rows] = readRows(text);
  if (header?.join() !== CSV_HEADER) return;
  for (const row of rows) {
    const key = nameKey(row[0] ?? '');
    for (const asset of state.assets) {
      if (asset.place === 'not-submitted' && nameKey(asset.originalFilename) === key) fill(state, asset, row);
    }
  }
}

function readRows(text: string): string[][] {
  try {
    return parse(text, { skip_empty_lines: true });
  } catch {
    return [];
  }
}

function fill({ plays }: ShutterstockState, asset: Asset, row: string[]): void {
  const [name = '', description = '', keywords = '', categories = '', editorial, mature, illustration] = row;
  const lost = plays.csvLoses?.[name] ?? [];
  if (!lost.includes('description')) asset.description = description;
  if (!lost.includes('keywords')) asset.keywords = listOf(keywords);
  if (!lost.includes('categories'))
    asset.categories = listOf(categories).flatMap((word) => categoryOfCsv(asset.type, word) ?? []);
  if (!lost.includes('marks')) {
    asset.isEditorial = editorial === 'yes';
    asset.isAdult = mature === 'yes';
    asset.isIllustration = illustration === 'yes';
  }
  suggestKeywords(asset, plays.extraKeywords?.[name]);
}

export function suggestKeywords({ keywords }: Asset, count = 0): void {
  keywords.push(...Array.from({ length: count }, (_, index) => `suggested ${keywords.length + index}`));
}

const listOf = (cell: string) => cell.split(',').flatMap((word) => word.trim() || []);

function nameKey(name: string): string {
  return name
    .normalize()
    .toLowerCase()
    .replace(/\.[^.]*$/, '');
}

/** What Not submitted shows now, newest first. */
export function cardsOf({ assets }: ShutterstockState, type: MediaType): Asset[] {
  const isShown = (asset: Asset) =>
    asset.place === 'not-submitted' ? !asset.arrivesAfter : asset.lingers > 0;
  return assets.filter((asset) => asset.type === type && isShown(asset)).reverse();
}

/** As `cardsOf`, and every delay comes one look nearer to its end. */
export function lookAtCards(state: ShutterstockState, type: MediaType): Asset[] {
  const cards = cardsOf(state, type);
  for (const asset of state.assets.filter((asset) => asset.type === type)) {
    if (asset.arrivesAfter) asset.arrivesAfter--;
    if (asset.lingers) asset.lingers--;
  }
  return cards;
}

export function isValid({ plays }: ShutterstockState, asset: Asset): boolean {
  const { description, keywords, categories, originalFilename } = asset;
  const isComplete = description.trim() !== '' && keywords.length > 0 && categories.length > 0;
  const isAllowed = keywords.length <= MAX_KEYWORDS && !BARRED_SIGNS.test(description);
  return isComplete && isAllowed && !plays.blocked?.includes(originalFilename);
}

export function review(state: ShutterstockState, asset: Asset, place: Place, reasons = ['focus']): Asset {
  const now = portalNow(state);
  return Object.assign(asset, {
    place,
    reasons: place === 'rejected' ? reasons : [],
    updatedAt: now,
    reviewedAt: now,
  });
}
