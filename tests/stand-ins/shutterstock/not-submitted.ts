/* The Not submitted page, its list and its page data. */
import { json, page, redirect, script } from '../portal-replies';
import { cardsOf, isValid, lookAtCards } from './assets';
import { CATEGORIES } from './categories';
import { iso, listPage, nextData, pageOf, refuse, typedList, typeOf, write } from './requests';
import { type Routes, signedIn } from './session';
import type { Asset, ShutterstockState } from './state';

const STYLE = `<style>
  body { font: 15px sans-serif; margin: 2rem }
  main { display: flex; flex-wrap: wrap; gap: 1rem; margin: 1rem 0 }
  main > div, dialog, [role="alert"] { border: 1px solid #bbb; padding: 1rem }
  [aria-checked="true"] { background: #def }
  #toolbar { min-height: 2rem; margin-top: 1rem }
  #choices { position: fixed; top: 0; right: 0; visibility: hidden }
</style>`;

/** Its buttons do nothing for a submit, whatever they say. */
const CONSENT = `<aside>This site uses cookies. <button>OK</button></aside>
  <aside id="choices"><button>Confirm My Choices</button></aside>`;

function recordOf({ plays }: ShutterstockState, asset: Asset) {
  const { id, originalFilename, description, keywords, releases, isAdult } = asset;
  const categories = asset.categories.map((id) => {
    const name = CATEGORIES[asset.type][id];
    if (plays.categoriesAs === 'ids') return id;
    return plays.categoriesAs === 'objects' ? { id, name } : name;
  });
  const uploadedAt = iso(asset.uploadedAt);
  return { id, originalFilename, uploadedAt, description, keywords, categories, releases, isAdult };
}

function pagePropsOf(state: ShutterstockState, cards: Asset[]) {
  const rows = cards.map(({ id, originalFilename, uploadedAt }) => ({
    id,
    originalFilename,
    created: iso(uploadedAt),
  }));
  return {
    data: { data: rows },
    validationStoreSeed: Object.fromEntries(cards.map((card) => [card.id, isValid(state, card)])),
  };
}

/** Counts one load against a play that lasts for some. */
function isDue({ plays }: ShutterstockState, play: 'noSubmitButton' | 'noDeleteButton'): boolean {
  const left = plays[play] ?? 0;
  if (left) plays[play] = left - 1;
  return left > 0;
}

const cardsPage = signedIn(({ path, query }, state) => {
  const type = typeOf(path.split('/').at(-1));
  if (!type) return { status: 404 };
  const { locale } = state;
  const address = `${locale === 'en' ? '' : `/${locale}`}/portfolio/not_submitted/${type}`;
  if (path !== address) return redirect(address);
  const pageProps = {
    ...pagePropsOf(state, pageOf(lookAtCards(state, type), query.page)),
    hasSubmit: !isDue(state, 'noSubmitButton'),
    hasDelete: !isDue(state, 'noDeleteButton'),
    drawsWhatFits: state.plays.drawsWhatFits,
  };
  return page(`<html lang="${locale}"><title>Not submitted</title>${STYLE}${CONSENT}<h1>Not submitted</h1>
    <nav><a href="/en/dashboard">Dashboard</a> <a href="photo">Photos</a> <a href="video">Videos</a></nav>
    <div class="MuiInputBase-root"><input class="MuiSelect-nativeInput" value="newest" hidden></div>
    <div id="toolbar"></div><main></main>
    <footer><div class="MuiInputBase-root"><div aria-label="select_language">Language: ${locale}</div>
    <input class="MuiSelect-nativeInput" value="${locale}" hidden></div></footer>
    ${nextData(state, pageProps)}<script type="module" src="/static/cards.js"></script>`);
});

export const notSubmittedRoutes: Routes = {
  'GET /_next/data/*': signedIn(({ path, query }, state) => {
    const [, word] = /([^/]+)\.json$/.exec(path) ?? [];
    const type = typeOf(word);
    const known = `/_next/data/${state.buildId}/${state.locale}/portfolio/not_submitted/${type}.json`;
    if (!type || path !== known) return json({ notFound: true }, 404);
    return json({ pageProps: pagePropsOf(state, pageOf(cardsOf(state, type), query.page)) });
  }),
  'GET /portfolio/not_submitted/*': cardsPage,
  'GET /*/portfolio/not_submitted/*': cardsPage,
  'GET /static/cards.js': () => script('shutterstock/in-page/cards.js'),
  'GET /api/next/media/list': typedList((type, query, state) => {
    if (query.workflowStatus !== 'ingested') return refuse('Unknown workflowStatus');
    const cards = (query.page ?? '1') === '1' ? lookAtCards(state, type) : cardsOf(state, type);
    const records = cards.map((card) => recordOf(state, card.beforeWrite ?? card));
    for (const card of cards) card.beforeWrite = undefined;
    return listPage(query.order === 'newest' ? records : records.reverse(), query);
  }),
  'POST /api/next/locale': write<{ locale: string }>(({ locale = 'en' }, state) => {
    state.locale = locale;
    return json({ success: true });
  }),
};
