/* The uploads page: its tiles, and the side bar whose controls apply to the selected ones. */
import { ask, context, control, drawn, find, make, makeTile, plays } from './shared.js';

const VIDEO = 4;
/**
 * Keyed by the file object itself, so `selected` must hold these same objects and not copies for
 * the tiles to show as selected.
 */
const tiles = new Map();
const withoutReleases = new Set();
/**
 * Replaced by a new array at each change, never altered in place. Importers see the new value but
 * cannot set it, hence `removeTiles`.
 */
export let selected = [];

export function addTile(file, where = 'append') {
  const tile = makeTile(file);
  tile.firstElementChild.onclick = ({ ctrlKey, metaKey }) => {
    const others = selected.filter((other) => other !== file);
    const wasSelected = others.length < selected.length;
    // With Ctrl or Meta a click adds or takes away this one file. A plain click selects it alone,
    // or clears the selection if it was the only one. With A and B selected, a plain click on A
    // leaves A.
    if (ctrlKey || metaKey) selected = wasSelected ? others : [...others, file];
    else selected = wasSelected && others.length === 0 ? [] : [file];
    showSelection();
  };
  tiles.set(file, tile);
  find('#grid')[where](tile);
}

export function removeTiles(ids) {
  for (const [file, tile] of tiles) if (ids.includes(file.id)) tile.remove();
  // The whole selection is cleared, including files whose ids were not in the list.
  selected = [];
  showSelection();
}

/** A change lives in the page until "Save work". */
function change(fields) {
  for (const file of selected) Object.assign(file, fields);
  showSelection();
}

function makeCheckbox(attribute, text, flag) {
  const label = make(`<label><input type="checkbox" ${attribute}> ${text}</label>`);
  const box = label.firstElementChild;
  // The box has already switched when its click event arrives, so `box.checked` is the new value.
  label.addEventListener('click', ({ target }) => target === box && change({ [flag]: box.checked }));
  // A click on the words would normally be passed on to the box. This prevents it, so only a click
  // on the box itself counts.
  label.addEventListener('click', (event) => event.target !== box && event.preventDefault());
  // Ticked only if every selected file has the flag; a mixed selection shows it unticked.
  return Object.assign(label, { refresh: () => (box.checked = selected.every((file) => file[flag])) });
}

const aiBox = makeCheckbox(
  'id="content-tagger-generative-ai-checkbox"',
  'Created using generative AI tools',
  'isGenTech',
);
const fictionalBox = makeCheckbox(
  'id="content-tagger-generative-ai-property-release-checkbox"',
  'People and Property are fictional',
  'isGenTechPropertyRelease',
);
const editorialBox = makeCheckbox(
  'name="editorial"',
  'This is Illustrative Editorial content',
  'isIllustrative',
);

const fileType = make(`<div class="spectrum-Field"><label>File type</label><div class="spectrum-Dropdown">
  <select name="contentType" hidden><option value="1">Photos</option><option value="2">Illustrations</option></select>
  <button aria-haspopup="listbox"></button></div></div>`);
const [typeList, typeButton] = fileType.lastElementChild.children;
const typeChoices = make(
  '<ul role="listbox"><li role="option">Photos</li><li role="option">Illustrations</li></ul>',
);
// The value of a list is text, while `contentType` is compared strictly with numbers.
typeList.onchange = () => change({ contentType: Number(typeList.value) });
typeButton.onclick = () => fileType.append(typeChoices);
typeChoices.onclick = ({ target }) => {
  typeChoices.remove();
  change({ contentType: target.textContent === 'Illustrations' ? 2 : 1 });
};

const releases = make(`<div data-t="content-tagger-releases-area">Recognizable people or property?
  <label><input type="radio" name="hasReleases" value="no" data-t="has-release-no"> No</label></div>`);
const noReleases = control('has-release-no', releases);
// Noting the answer apart from the empty `releases` tells "No" from "not answered yet". `change`
// comes last because it redraws the side bar, which reads `withoutReleases`.
noReleases.onclick = () => {
  for (const file of selected) withoutReleases.add(file);
  change({ releases: [] });
};

const footer = make(`<div data-t="asset-sidebar-footer"><div class="text-sregular"></div>
  Actions: <button data-t="refresh-auto-category">Refresh auto-category</button>
  <button data-t="asset-sidebar-delete-asset-button">Delete</button> <button data-t="save-work">Save work</button></div>`);
export const deleteButton = control('asset-sidebar-delete-asset-button', footer);
control('save-work', footer).onclick = () => {
  // The record is the file with `uuid` renamed to `contentUuid`, and `countryId` is left out when
  // it is not set.
  const records = selected.map(({ uuid, countryId, ...file }) => ({
    ...file,
    contentUuid: uuid,
    hasReleases: file.releases.length > 0,
    customMetadataFields: [],
    ...(countryId && { countryId }),
  }));
  ask('POST', '/en/indexation/save?m=1', records);
};

/** What does not apply is not in the document at all, so that a script cannot click it either. */
function showSelection() {
  const all = (fits) => selected.every(fits);
  const has = (name) => !plays.missingControls.includes(name);
  const arePictures = all(({ contentType }) => contentType !== VIDEO);
  // One file with releases answers for the whole selection; otherwise each must have been marked
  // "No". With two files, neither with releases and one marked, the editorial box stays away.
  const isAnswered =
    selected.some((file) => file.releases.length > 0) || all((file) => withoutReleases.has(file));
  const parts = [
    has('file-type') && arePictures && fileType,
    has('ai') && aiBox,
    has('ai') && all((file) => file.isGenTech) && fictionalBox,
    releases,
    has('editorial') && arePictures && isAnswered && editorialBox,
    footer,
  ];
  find('aside').replaceChildren(...(selected.length > 0 ? parts.filter(Boolean) : []));
  // Delete is missing after each redraw until `drawn()` resolves. Appending moves the one button,
  // so redraws in quick succession do not double it.
  deleteButton.remove();
  drawn().then(() => footer.append(deleteButton));

  for (const [file, tile] of tiles)
    tile.firstElementChild.setAttribute('aria-selected', selected.includes(file));
  for (const box of [aiBox, fictionalBox, editorialBox]) box.refresh();
  noReleases.checked = all((file) => withoutReleases.has(file));
  // A mixed selection shows as Photos. Setting the value from code fires no change event, so this
  // does not call `change` again. The button takes its text from the list, so it must come after.
  typeList.value = all(({ contentType }) => contentType === 2) ? '2' : '1';
  typeButton.textContent = typeList.selectedOptions[0].text;
  const listOf = (member) => selected.map((file) => file[member]).join(', ');
  footer.firstElementChild.textContent = `File ID(s): ${listOf('id')} - Original name(s): ${listOf('originalName')}`;

  // Counts the ready files, not the selected ones: three selected with one lacking a title gives
  // "Submit 2 files". At 0 the button is disabled.
  const count = plays.maySubmit ? readyFiles().length : 0;
  Object.assign(control('submit-moderation-button'), {
    textContent: `Submit ${count} files`,
    disabled: !count,
  });
}

export function readyFiles() {
  return selected.filter(({ title, keywords, category }) => title && keywords.length > 0 && category);
}

for (const file of context.content) addTile(file);
