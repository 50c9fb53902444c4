/* All that changes a card. Each call takes everything or nothing. */
import { json } from '../portal-replies';
import { BARRED_SIGNS, cardsOf, isValid, review, suggestKeywords } from './assets';
import { CATEGORIES } from './categories';
import { refuse, write } from './requests';
import type { Routes } from './session';
import { type Asset, portalNow, type ShutterstockState, type Submission } from './state';

interface Update {
  id?: string | number;
  description?: string;
  keywords?: string[];
  categories?: string[];
  releases?: (string | number)[];
  is_adult?: boolean;
}

const MAX_CATEGORIES = 2;
const BULK_FIELDS = ['description', 'categories', 'releases', 'keywords', 'is_adult', 'submitter_note'];

function waitingCard(state: ShutterstockState, id: unknown): Asset | undefined {
  const cards = [...cardsOf(state, 'photo'), ...cardsOf(state, 'video')];
  return cards.find((card) => card.id === `${id}` && card.place === 'not-submitted');
}

/** Nothing unless every id is that of a waiting card. */
function selection(state: ShutterstockState, ids: unknown): Asset[] | undefined {
  if (!Array.isArray(ids) || ids.length === 0) return undefined;
  const cards = ids.flatMap((id) => waitingCard(state, id) ?? []);
  return new Set(cards).size === ids.length ? cards : undefined;
}

const isTexts = (value: unknown) => Array.isArray(value) && value.every((item) => typeof item === 'string');

function complaintAbout(state: ShutterstockState, card: Asset, update?: Update): string | undefined {
  if (!update || `${update.id}` !== card.id) return 'The ids do not match';
  const { description = '', keywords = [], categories = [], releases = [], is_adult = false } = update;
  if (typeof description !== 'string' || !isTexts(keywords) || typeof is_adult !== 'boolean')
    return 'A field has the wrong type';
  if (BARRED_SIGNS.test(description)) return 'The description has a sign that is not allowed';
  if (!isTexts(categories) || !categories.every((id) => Object.hasOwn(CATEGORIES[card.type], id)))
    return 'categories must be ids';
  if (categories.length > MAX_CATEGORIES) return 'Too many categories';
  const isKnown = (id: unknown) => state.releases.some((release) => release.id === `${id}`);
  return Array.isArray(releases) && releases.every(isKnown) ? undefined : 'Unknown release';
}

/** Every field that is given is replaced, never merged. */
function save(state: ShutterstockState, cards: Asset[], updates: Update[]) {
  const complaint = cards.map((card, index) => complaintAbout(state, card, updates[index])).find(Boolean);
  if (complaint) return refuse(complaint);
  for (const [index, card] of cards.entries()) {
    if (state.plays.writesDoNotStick?.includes(card.originalFilename)) continue;
    const { description, keywords, categories, releases, is_adult } = updates[index] ?? {};
    card.beforeWrite ??= { ...card };
    card.description = description ?? card.description;
    card.keywords = keywords ?? card.keywords;
    card.categories = categories ?? card.categories;
    card.releases = releases?.map(Number) ?? card.releases;
    card.isAdult = is_adult ?? card.isAdult;
  }
  return json({ success: true });
}

function judge(state: ShutterstockState, cards: Asset[]): Submission['outcome'] {
  if (cards.some(({ type }) => cards.length > state.freeSlots[type])) return 'limit';
  return cards.every((card) => isValid(state, card)) ? 'accepted' : 'refused';
}

export function accept(state: ShutterstockState, card: Asset): void {
  const { plays, delays } = state;
  state.freeSlots[card.type]--;
  card.place = 'pending';
  card.mediaId = `${state.nextMediaId++}`;
  card.updatedAt = portalNow(state);
  card.lingers = delays.leaving;
  card.reviewListedAfter = delays.reviewList;
  if (plays.rejectedAtOnce?.includes(card.originalFilename)) review(state, card, 'rejected');
  if (plays.approvedAtOnce?.includes(card.originalFilename)) review(state, card, 'approved');
}

export const writeRoutes: Routes = {
  'POST /api/next/media/bulk/update': write<{ ids: unknown; updateBody: Update[] }>((body, state) => {
    const cards = selection(state, body.ids);
    if (!cards) return refuse('Unknown media', 404);
    const updates = Array.isArray(body.updateBody) ? body.updateBody : [];
    const isWhole = (update: Update) => BULK_FIELDS.every((field) => field in Object(update));
    if (updates.length !== cards.length || !updates.every(isWhole)) return refuse('updateBody is incomplete');
    return save(state, cards, updates);
  }),
  'PUT /api/next/media/*': write<{ media: Update }>(({ media }, state, { path }) => {
    const card = waitingCard(state, path.replace('/api/next/media/', ''));
    if (!card) return refuse('Unknown media', 404);
    return media ? save(state, [card], [media]) : refuse('media is missing');
  }),
  'POST /api/next/media/submit': write<{ ids: unknown; preview: string }>(({ ids, preview }, state) => {
    const cards = selection(state, ids);
    if (!cards) return refuse('Unknown media', 404);
    const { plays } = state;
    const outcome = judge(state, cards);
    const error = outcome === 'limit' && plays.noToasts ? 'MAX_SUBMISSION_COUNT_EXCEEDED' : undefined;
    if (preview) return json({ error });
    state.submissions.push({ names: cards.map((card) => card.originalFilename), outcome });
    for (const card of cards) {
      if (outcome === 'accepted') accept(state, card);
      else suggestKeywords(card, plays.growingKeywords?.[card.originalFilename]);
    }
    return json({ outcome, error, toast: plays.refusalToast, isSilent: plays.noToasts });
  }),
  'POST /api/next/media/delete': write<{ ids: unknown }>(({ ids }, state) => {
    const cards = selection(state, ids);
    if (!cards) return refuse('Unknown media', 404);
    const deleted = cards.filter((card) => !state.plays.undeletable?.includes(card.originalFilename));
    for (const card of deleted) Object.assign(card, { place: 'deleted', lingers: state.delays.leaving });
    return json({ deleted: deleted.map(({ id }) => id) });
  }),
};
