/* The list of batches and the page of one, with the requests that only their own scripts make. */
import { json, page, redirect, script } from '../portal-replies';
import { addBatch, addContribution, contributionsOf, findContribution, markOf } from './contributions';
import { bodyOf, loadLanguage, ofBatch, type Route, type Routes, refuse, signedIn } from './session';
import {
  type Batch,
  type Contribution,
  type GettyState,
  SUBMISSION_TYPES,
  type SubmissionType,
} from './state';

const LABELS = {
  en: {
    create: 'Create Batch',
    filter: 'Search and filter',
    ready: 'Ready to submit',
    selectAll: 'Select all',
    submit: 'Submit',
    remove: 'Delete',
    yesSubmit: 'YES, SUBMIT',
    yesRemove: 'YES, DELETE',
    review: 'Awaiting review',
  },
  de: {
    create: 'Stapel erstellen',
    filter: 'Suchen und filtern',
    ready: 'Bereit zum Einreichen',
    selectAll: 'Alle auswählen',
    submit: 'Einreichen',
    remove: 'Löschen',
    yesSubmit: 'JA, EINREICHEN',
    yesRemove: 'JA, LÖSCHEN',
    review: 'Prüfung ausstehend',
  },
};

const STYLE = `<style>
  #grid > * { display: inline-block; width: 160px; margin: 4px; padding: 6px; border: 2px solid #ccc }
  #grid > [data-cy-selected="true"] { border-color: purple }
  .cover { position: fixed; inset: 0; padding: 80px; background: #eeee }
  [role="option"] { padding: 4px }
</style>`;

/** The application draws itself after the document has loaded, and calls itself English whatever it shows. */
function application(name: string, language: keyof typeof LABELS, given: object) {
  const text = JSON.stringify({ ...given, labels: LABELS[language] }).replaceAll('<', '\\u003c');
  return page(`<html lang="en"><title>ESP</title>${STYLE}<body>
    <script>window.given = ${text}</script><script type="module" src="/static/${name}.js"></script>`);
}

function cardsOf(state: GettyState, batch: Batch) {
  return contributionsOf(state, batch).map((contribution) => {
    const { id, masterId, name } = contribution;
    return { id, masterId, name, mark: markOf(contribution, batch) };
  });
}

/** What a button of the batch page does to the selected tiles. */
function onSelection(
  act: (chosen: Contribution[], batch: Batch, state: GettyState) => string | undefined,
): Route {
  return ofBatch((batch, visit, state) => {
    const { ids = [] } = bodyOf<{ ids: number[] }>(visit);
    const chosen = ids.flatMap((id) => findContribution(state, batch, id) ?? []);
    const complaint = chosen.length ? act(chosen, batch, state) : 'Nothing is selected';
    return complaint ? refuse(complaint) : json(cardsOf(state, batch));
  });
}

export const pageRoutes: Routes = {
  'GET /static/*.js': ({ path }) => script(`getty/in-page/${path.split('/').at(-1)}`),
  'GET /': signedIn(() => redirect('/contribute/batches')),
  'GET /contribute/profile': signedIn((visit, state) => {
    loadLanguage(visit, state);
    return page('<title>Profile</title><header data-cy="app-bar">ESP</header>');
  }),
  'GET /contribute/batches': signedIn((visit, state) =>
    application('batches', loadLanguage(visit, state), {
      plays: state.plays,
      types: state.plays.offers ?? Object.keys(SUBMISSION_TYPES),
      batches: state.batches.filter(({ isDeleted }) => !isDeleted),
    }),
  ),
  'POST /contribute/batches': signedIn(({ fields }, state) => {
    const { submission_name: name, submission_type: type = '' } = fields;
    if (!name || !(type in SUBMISSION_TYPES)) return page('A batch needs a name and a type.', 422);
    return redirect(`/contribute/batches/${addBatch(state, name, type as SubmissionType).id}/files`);
  }),
  'GET /contribute/batches/*': ofBatch((batch, visit, state) => {
    const contributions = contributionsOf(state, batch);
    const unmarked = contributions.find(({ isUnmarked }) => isUnmarked);
    if (unmarked) unmarked.isUnmarked = false;
    const cards = cardsOf(state, batch);
    for (const contribution of contributions) if (contribution.loadsInFlight) contribution.loadsInFlight--;
    const { plays, delays } = state;
    return application('batch', loadLanguage(visit, state), { id: batch.id, cards, plays, delays });
  }),
  'POST /ui/v2/agreement': signedIn((_, state) => {
    state.plays.agreement = false;
    return { status: 204 };
  }),
  'POST /ui/v2/batches/*/upload': ofBatch((batch, visit, state) => {
    addContribution(state, batch, visit.query.name ?? '', { file: { size: visit.body.length, via: 'page' } });
    visit.body = Buffer.alloc(0);
    return json(cardsOf(state, batch));
  }),
  'POST /ui/v2/batches/*/submit': onSelection((chosen, batch, state) => {
    const isReady = (one: Contribution) => one.place === 'pending' && markOf(one, batch) === 'ready';
    if (!chosen.every(isReady)) return 'Some of the selected files are not ready';
    for (const one of chosen) Object.assign(one, { place: 'review', isUnmarked: state.plays.marksOneByOne });
    state.submissions.push(chosen.map(({ name }) => name));
  }),
  'POST /ui/v2/batches/*/delete': onSelection((chosen) => {
    for (const one of chosen) one.place = 'deleted';
  }),
};
