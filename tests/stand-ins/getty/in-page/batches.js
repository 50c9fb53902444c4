/* The list of batches, with its Create Batch dialog and the two things that get in its way. */
const { labels, plays, types, batches } = window.given;
const CHECKING_MS = 300;
const find = (selector) => document.querySelector(selector);

function add(html) {
  document.body.insertAdjacentHTML('beforeend', html);
  return document.body.lastElementChild;
}

function openDialog() {
  if (find('.MuiDialog-paper')) return;
  const form = add(`<form class="cover MuiDialog-paper" method="post">
    <div id="mui-component-select-submission_type" role="combobox">…</div><ul role="listbox"></ul>
    <input type="hidden" name="submission_type"><input name="submission_name" value="Untitled">
    <button type="submit" disabled>OK</button></form>`);
  const [select, list] = form.children;
  select.onmousedown = () => {
    list.innerHTML = types.map((type) => `<li role="option" data-value="${type}">${type}</li>`).join('');
  };
  list.onclick = ({ target }) => {
    select.textContent = form.elements.submission_type.value = target.dataset.value;
    list.replaceChildren();
  };
  const create = form.lastElementChild;
  let checking;
  form.elements.submission_name.oninput = () => {
    create.disabled = true;
    clearTimeout(checking);
    checking = setTimeout(() => {
      create.disabled = false;
    }, CHECKING_MS);
  };
}

add('<header data-cy="app-bar">ESP</header>');
add('<form><input name="query"> <button type="submit">Search</button></form>');
if (plays.createButton !== 'missing') {
  const hook = plays.createButton === 'no-hook' ? '' : 'data-cy="create-batch-button"';
  add(`<button type="button" ${hook}> ${labels.create} </button>`).onclick = openDialog;
}
for (const { id, name } of batches)
  add(`<p><a href="/contribute/batches/${id}"></a></p>`).firstChild.append(name);

if (plays.banner)
  add('<aside class="cover" style="z-index: 1">Cookies? <button type="button">Accept all</button></aside>');
if (plays.agreement) {
  const dialog = add(
    '<div class="cover MuiDialog-paper"><button type="button">Agree and Continue</button></div>',
  );
  dialog.firstChild.onclick = () => {
    dialog.remove();
    fetch('/ui/v2/agreement', { method: 'POST' });
  };
}
if (plays.notificationPrompt) {
  const prompt = add(
    '<div class="cover"><button type="button" id="onesignal-slidedown-cancel-button">Later</button></div>',
  );
  prompt.firstChild.onclick = () => prompt.remove();
}
