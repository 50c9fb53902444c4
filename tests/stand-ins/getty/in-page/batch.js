/* The page of one batch. It learns of changes only by its own requests. */
const { id: batchId, labels, plays, delays } = window.given;
const COUNTING_MS = 600;
const MARKS = {
  ghost: '<i data-cy="ghost-loader">…</i><i data-cy="not-ready-icon">!</i>',
  invalid: '<i data-cy="invalid-file-media">✕</i><i data-cy="not-ready-icon">!</i>',
  ready: '<i data-cy="pending-icon">✓</i>',
  review: `<i data-cy="review-icon">${labels.review}</i>`,
  incomplete: '<i data-cy="not-ready-icon">!</i>',
};

const find = (selector) => document.querySelector(selector);
const selected = new Set();
let { cards } = window.given;
let skeletons = 0;
let isFiltered = false;
let unmarked = delays.markMs ? cards.length : 0;
let counting;

function element(html) {
  const template = document.createElement('template');
  template.innerHTML = html;
  return template.content.firstChild;
}

const readyCards = () => cards.filter(({ mark }) => mark === 'ready');
const shownCards = () => (isFiltered ? readyCards() : cards);

function tileOf({ id, masterId, name, mark }, place) {
  const hook = plays.otherCards ? 'asset-card' : 'item-card';
  const marks = place < unmarked ? '' : MARKS[mark];
  const tile = element(`<div data-cy="${hook}" data-id="${id}"><div class="media">${marks}</div>
    <div data-cy="item-info"><p data-cy="contribution-file-name"></p>
    <p data-cy="contribution-id-${masterId}">ID: ${masterId}</p></div></div>`);
  tile.querySelector('p').textContent = name;
  tile.onclick = ({ ctrlKey, metaKey }) => {
    if (plays.stuckTiles?.includes(name)) return;
    if (!ctrlKey && !metaKey) selected.clear();
    if (!selected.delete(id)) selected.add(id);
    drawSelection();
  };
  return tile;
}

function drawGrid() {
  const waiting = Array.from({ length: skeletons }, () =>
    element('<div data-cy="batch-grid-skeleton-card">…</div>'),
  );
  find('#grid').replaceChildren(...shownCards().map(tileOf), ...waiting);
  selected.clear();
  drawSelection();
}

function drawSelection() {
  for (const tile of document.querySelectorAll('[data-id]'))
    tile.setAttribute('data-cy-selected', selected.has(Number(tile.dataset.id)));
  clearTimeout(counting);
  if (!selected.size) return find('#actions').replaceChildren();
  if (!find('#actions').children.length) find('#actions').append(submit, remove);
  submit.disabled = true;
  counting = setTimeout(() => {
    submit.textContent = `${labels.submit} (${selected.size})`;
    submit.disabled = Boolean(plays.submitDisabled);
  }, COUNTING_MS);
}

async function send(action, body, headers) {
  const answer = await fetch(`/ui/v2/batches/${batchId}/${action}`, { method: 'POST', body, headers });
  if (answer.ok) cards = await answer.json();
  else find('#notice').textContent = await answer.text();
}

function confirmThen(action, hook, label) {
  const dialog = element(`<div class="cover"><button data-cy="${hook}">${label}</button></div>`);
  dialog.firstChild.onclick = async () => {
    dialog.firstChild.disabled = true;
    await send(action, JSON.stringify({ ids: [...selected] }), { 'content-type': 'application/json' });
    dialog.remove();
    drawGrid();
  };
  document.body.append(dialog);
}

const submit = element(`<button data-cy="submit-button">${labels.submit}</button>`);
submit.onclick = () => confirmThen('submit', 'alert-dialog-ok', labels.yesSubmit);
const remove = element(`<button data-cy="delete-button-large">${labels.remove}</button>`);
remove.disabled = Boolean(plays.deleteDisabled);
remove.onclick = () => confirmThen('delete', 'delete-contribution-dialog-ok', labels.yesRemove);

document.body.append(
  element(`<main><header data-cy="app-bar">ESP</header>
    <input id="upload-contributions-button" type="file" multiple>
    <button id="filter">${labels.filter}</button> <button id="select-all">${labels.selectAll}</button>
    <span id="actions"></span><p id="panel"></p><p id="notice"></p><div id="grid"></div></main>`),
);
if (plays.banner)
  document.body.append(
    element('<aside class="cover" style="z-index: 1">Cookies? <button>Accept all</button></aside>'),
  );

// One after the other, so that the network counts as nearly idle.
find('#upload-contributions-button').onchange = async ({ target }) => {
  const files = [...target.files];
  skeletons += files.length;
  drawGrid();
  for (const file of files) {
    await new Promise((done) => setTimeout(done, delays.uploadMs));
    await send(`upload?${new URLSearchParams({ name: file.name })}`, file).catch(() => {});
    skeletons--;
    drawGrid();
  }
};

find('#filter').onclick = () => {
  const label = element(
    `<label><input type="checkbox" name="ready"> ${labels.ready} (${readyCards().length})</label>`,
  );
  label.firstChild.checked = isFiltered;
  label.firstChild.onchange = ({ target }) =>
    setTimeout(() => {
      isFiltered = target.checked;
      drawGrid();
    }, delays.filterMs);
  find('#panel').replaceChildren(label);
};

find('#select-all').onclick = () => {
  for (const { id } of shownCards()) selected.add(id);
  drawSelection();
};

drawGrid();
for (let late = unmarked; late > 0; late--)
  setTimeout(() => {
    unmarked--;
    drawGrid();
  }, late * delays.markMs);
