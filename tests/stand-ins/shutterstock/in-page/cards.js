/* The Not submitted page: cards, toolbar, dialogs, toasts and the language switch. It never refreshes by itself. */

const TOAST_MS = 6000;
const CARD_HEIGHT = 300;
const { locale, props } = window.__NEXT_DATA__;
const { data, hasSubmit, hasDelete, drawsWhatFits } = props.pageProps;
const isVideo = location.pathname.endsWith('/video');
const words = locale.startsWith('en')
  ? {
      submit: 'Submit',
      confirm: 'Confirm',
      remove: 'Delete',
      cancel: 'Cancel',
      accepted: (count) => `${count} assets have been submitted successfully`,
      limit: `You’ve reached your weekly ${isVideo ? 'video' : 'image'} submission\u00a0limit.`,
    }
  : {
      submit: 'Einreichen',
      confirm: 'Bestätigen',
      remove: 'Löschen',
      cancel: 'Abbrechen',
      accepted: (count) => `${count} Dateien wurden eingereicht`,
      limit: 'Sie haben Ihr Wochenlimit erreicht.',
    };

const find = (selector) => document.querySelector(selector);
/** By record id, which no card shows. */
const cards = new Map();
const ticked = new Set();

function make(html, onclick = null) {
  const template = document.createElement('template');
  template.innerHTML = html;
  return Object.assign(document.adoptNode(template.content.firstElementChild), { onclick });
}

async function post(path, body) {
  const headers = { 'Content-Type': 'application/json' };
  const answer = await fetch(`/api/next/${path}`, { method: 'POST', headers, body: JSON.stringify(body) });
  if (answer.status === 401) location.reload();
  return answer.json().catch(() => ({}));
}

function toast(severity, text) {
  const element = make(`<div role="alert" data-testid="notification-${severity}"></div>`);
  element.textContent = text;
  document.body.append(element);
  setTimeout(() => element.remove(), TOAST_MS);
}

function ask(button, deed) {
  find('dialog')?.remove();
  const dialog = make('<dialog open></dialog>', () => dialog.remove());
  dialog.append(make(`<button>${words.cancel}</button>`), make(button, deed));
  document.body.append(dialog);
}

function takeAway(ids) {
  for (const id of ids) {
    cards.get(id).remove();
    ticked.delete(id);
  }
  drawToolbar();
}

async function submit() {
  const ids = [...ticked];
  const answer = await post('media/submit', { ids });
  if (answer.outcome === 'limit' && !answer.isSilent) toast('warning', words.limit);
  if (answer.outcome === 'refused' && answer.toast) toast('warning', answer.toast);
  if (answer.outcome !== 'accepted') return;
  takeAway(ids);
  if (!answer.isSilent) toast('success', words.accepted(ids.length));
}

async function remove() {
  const { deleted = [] } = await post('media/delete', { ids: [...ticked] });
  takeAway(deleted);
}

const submitButton = make(`<button class="MuiButton-contained">${words.submit}</button>`, () => {
  post('media/submit', { ids: [...cards.keys()], preview: 'true' });
  ask(`<button>${words.confirm}</button>`, submit);
});
const deleteButton = make(`<button data-testid="asset.delete-button">${words.remove}</button>`, () =>
  ask(`<button data-testid="delete-asset-btn">${words.remove}</button>`, remove),
);

function drawToolbar() {
  const buttons = [hasDelete && deleteButton, hasSubmit && submitButton].filter(Boolean);
  find('#toolbar').replaceChildren(...(ticked.size ? buttons : []));
}

find('h1').after(make('<p data-testid="notification-info">News: the weekly submission limit has grown.</p>'));

const room = drawsWhatFits ? Math.floor(innerHeight / CARD_HEIGHT) : Infinity;
for (const { id, originalFilename } of data.data.slice(0, room)) {
  const card = make(`<div data-testid="asset-card" aria-checked="false">
    <span data-testid="asset-checkbox" class="MuiCheckbox-root"><input type="checkbox"></span>
    <span class="MuiTypography-bodyStaticMd"></span></div>`);
  const box = card.querySelector('input');
  const label = (action) => box.setAttribute('aria-label', `${action} asset ${originalFilename}`);
  label('select');
  card.lastElementChild.textContent = originalFilename;
  card.firstElementChild.onclick = () => {
    if (!ticked.delete(id)) ticked.add(id);
    box.checked = ticked.has(id);
    label(box.checked ? 'deselect' : 'select');
    card.setAttribute('aria-checked', box.checked);
    drawToolbar();
  };
  cards.set(id, card);
  find('main').append(card);
}

async function chooseEnglish() {
  await post('locale', { locale: 'en' });
  location.assign(location.pathname.replace(/^.*(?=\/portfolio)/, ''));
}

// As with a styled select, the list opens when the button goes down, not on a click.
find('[aria-label="select_language"]').onmousedown = () => {
  if (find('[role="option"]')) return;
  find('footer').append(make('<li role="option" data-value="en">English</li>', chooseEnglish));
};
