/* The uploads page: browsing for files, the CSV, deleting, and the way from Submit to the review page. */
import { addTile, deleteButton, readyFiles, removeTiles, selected } from './selection.js';
import { ask, context, control, drawn, find, make, plays } from './shared.js';

const CSV_HEADER = 'Filename,Title,Keywords,Category,Releases';
const identities = (files) => files.map(({ id, uuid }) => ({ id, uuid }));
const closeDialog = () => find('.modal__content')?.remove();

/**
 * Any open dialog goes first, so that lookups by `data-t` find the controls of the new one.
 */
function openDialog(html) {
  closeDialog();
  return document.body.appendChild(make(`<div class="modal__content" role="dialog">${html}</div>`));
}

/**
 * The old dialog goes at once and the new one comes only after `drawn()`, so for a moment there is
 * none. Callers must await the result before they look up its controls.
 */
async function openDialogLate(html) {
  closeDialog();
  await drawn();
  return openDialog(html);
}

/** Its pictures come after its words. */
async function openQuestion(html) {
  const dialog = await openDialogLate(`<h2>Verify you are a human</h2>${html}`);
  // The parents are noted before the pictures are taken out, since a removed picture has no
  // parent. Each comes back as the last child: alone in its cell, but after the button in the
  // caption question.
  const places = [...dialog.querySelectorAll('img')].map((picture) => [picture.parentElement, picture]);
  for (const [, picture] of places) picture.remove();
  await drawn();
  for (const [place, picture] of places) place.append(picture);
  return dialog;
}

function endSessionAtClick(event) {
  const name = plays.sessionEndsAtClick;
  if (!event.target.closest(`[data-t="${name}"], #${name}`)) return;
  event.stopPropagation();
  fetch('/__stand-in/end-session', { method: 'POST' }).then(() => location.reload());
}
// Listening on the window in the capture phase lets this run before the handler of the clicked
// control, so `stopPropagation` keeps that handler from running at all.
if (plays.sessionEndsAtClick) addEventListener('click', endSessionAtClick, true);

// Outside the document, so that only the real chooser reaches it.
const chooser = make('<input type="file" multiple>');
control('upload-file-tab').onclick = () => find('#drop-zone').removeAttribute('hidden');
find('#browse').onclick = () => chooser.click();
chooser.onchange = async () => {
  const form = new FormData();
  for (const file of chooser.files) form.append('files', file);
  const { content = [] } = await ask('POST', '/en/upload', form);
  // Clearing the value lets the same file be chosen again, as an unchanged choice fires no change
  // event. It also empties `chooser.files`, so it has to follow the filling of the form.
  chooser.value = '';
  // Reversing and then prepending keeps the order of the answer: for A, B, C the tiles go in as C,
  // B, A, and A ends on top, above the older tiles.
  for (const file of content.reverse()) addTile(file, 'prepend');
};

function parseCsv(text) {
  const lines = [[]];
  // Each match is one cell and what ends it; anything but a comma starts a new line. `"a ""b""",c`
  // gives the cells `a "b"` and `c`. The sticky flag stops the reading at the first text that fits
  // neither form of cell.
  for (const [, quoted, plain, end] of text.matchAll(/(?:"((?:[^"]|"")*)"|([^",\r\n]*))(,|\r?\n|$)/gy)) {
    lines.at(-1).push(quoted?.replaceAll('""', '"') ?? plain);
    if (end !== ',') lines.push([]);
  }
  // Drops blank lines, and the empty one that the match at the end of the text leaves behind.
  return lines.filter((cells) => cells.some(Boolean));
}

async function applyCsv(file) {
  const [header = [], ...lines] = parseCsv(await file.text());
  // The header must match to the letter, and one line with a wrong number of cells turns down the
  // whole file before anything is sent.
  if (header.join() !== CSV_HEADER || lines.some((cells) => cells.length !== header.length)) {
    return 'This is not a valid CSV file.';
  }
  // The category in the CSV is a number counted from 1, so 3 reads `contentCategories[2]`. An
  // empty or unknown number gives undefined.
  const data = lines.map(([originalName, title, keywords, number, releases]) => {
    return {
      originalName,
      title,
      keywords,
      category: context.contentCategories[number - 1]?.treeId,
      releases,
    };
  });
  let { status, message } = await ask('POST', '/en/csv/process', { data });
  // Asks every 250 ms until the status is no longer running. Only `status` is renewed, so a
  // message can come from the first reply alone.
  while (status === 'running') {
    await new Promise((resolve) => setTimeout(resolve, 250));
    ({ status } = await ask('GET', '/en/csv/status'));
  }
  return message ?? 'Refresh the page to see the changes.';
}

control('edit-menu-upload-csv').onclick = () => {
  const dialog = openDialog(
    '<input type="file" name="csv" accept="text/csv"><button data-t="csv-modal-close">Close</button>',
  );
  control('csv-modal-close').onclick = closeDialog;
  // The change event of the file input bubbles up to the dialog. The outcome, good or bad, takes
  // the place of the spinner as plain text.
  dialog.onchange = async ({ target }) => {
    const spinner = dialog.appendChild(make('<p data-t="csv-upload-spinner">Processing…</p>'));
    spinner.replaceWith(await applyCsv(target.files[0]).catch(() => 'Something went wrong.'));
  };
};

deleteButton.onclick = async () => {
  const dialog = await openDialogLate(
    '<button data-t="delete-all-assets-confirmation-CTA">Confirm and delete</button>',
  );
  dialog.onclick = async () => {
    const filters = { limit: 100, page: 1, sortBy: 'create_desc', status: 'new' };
    // `selected` is a live import, so this sends the selection as it stands at the confirming
    // click, not as it was when the dialog opened.
    const { successIds = [] } = await ask('DELETE', '/en/content/', {
      contentIds: identities(selected),
      filters,
    });
    closeDialog();
    removeTiles(successIds);
  };
};

async function askForTerms() {
  const dialog = await openDialogLate(`
    <label><input type="checkbox" id="tc-reviewed-guidelines"> I have reviewed the guidelines</label>
    <label><input type="checkbox" id="tc-understand-guidelines"> I understand them</label>
    <button data-t="continue-moderation-button" disabled>Continue</button>`);
  const goOn = control('continue-moderation-button');
  // Runs at each tick, so taking one back disables Continue again.
  dialog.onchange = () => goOn.toggleAttribute('disabled', !!dialog.querySelector('input:not(:checked)'));
  goOn.onclick = checkHuman;
}

async function checkHuman() {
  showQuestion(await ask('GET', '/en/captcha/objectIdentification'));
}

/**
 * Each answer brings the next question, which comes back through here, so a wrong answer just
 * leads to another one. A reply without a `kind` ends the round, whatever its `allowed` says.
 */
async function showQuestion({ kind, pictures }) {
  if (!kind) return offerSending();
  const answer = async (body) => showQuestion(await ask('POST', '/en/captcha/answer', body));
  if (kind === 'caption') {
    await openQuestion(`<p>Describe this picture</p><img src="${pictures[0]}"><textarea></textarea>
      <button data-t="captcha-caption-continue">Continue</button>`);
    // Like a framework, the page knows only of what an event has told it.
    let caption = '';
    find('textarea').oninput = ({ target }) => (caption = target.value);
    control('captcha-caption-continue').onclick = () => answer({ caption });
    return;
  }
  const kindOfCell = 'ObjectIdentificationstyle__ObjectIdentificationImage-sc-1btbgza-2';
  const html = pictures.map(
    (src) => `<span class="${kindOfCell}" style="display: inline-block"><img src="${src}"></span>`,
  );
  const dialog = await openQuestion(`<p>Select all images containing a circle</p>${html.join('')}
    <button data-t="send-moderation-button">Verify</button>`);
  const cells = [...dialog.querySelectorAll('span')];
  const isChosen = (cell) => cell.ariaSelected === 'true';
  for (const cell of cells) cell.onclick = () => cell.setAttribute('aria-selected', !isChosen(cell));
  // The positions are the indexes of the chosen cells, in rising order. The portal compares them
  // as text, so choosing the first and fourth pictures must send 0,3.
  control('send-moderation-button').onclick = () =>
    answer({ positions: cells.flatMap((cell, at) => (isChosen(cell) ? [at] : [])) });
}

async function offerSending() {
  const dialog = await openDialogLate(
    '<button data-t="send-moderation-button" disabled>Send for moderation</button>',
  );
  const send = control('send-moderation-button');
  // The button is in the document before it can be used; it is enabled only after a further
  // `drawn()`.
  drawn().then(() => send.removeAttribute('disabled'));
  send.onclick = async () => {
    // Only the selected files that are ready go along, worked out at the click.
    const body = { contentIdentifiers: identities(readyFiles()), isResubmitting: false };
    const { successIds, message = 'Something went wrong.' } = await ask(
      'POST',
      '/en/content/submit?m=1',
      body,
    );
    if (successIds) location.assign('/en/uploads/review');
    else dialog.append(message);
  };
}

control('submit-moderation-button').onclick = plays.noTerms ? checkHuman : askForTerms;
